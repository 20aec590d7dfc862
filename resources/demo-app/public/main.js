/*
 * Runs the shop page from a single cart variable. A click on an element with a data-action picks
 * an action, the cart it returns replaces the old one, and the whole page is drawn again from it.
 */
import { addItem, hasItem, initialCart } from './cart.js'
import { cartItem } from './cart-item.js'
import { formatPrice, products } from './catalog.js'
import { orderSummary } from './order-summary.js'

let cart = initialCart

/** By the `data-action` of the clicked element. Each gets that element's data attributes, and returns the new cart. */
const actions = {
  add: ({ productId }) => addItem(cart, productId),

  checkOut() {
    alert('This is a demo shop, so nothing was ordered.')
    return cart
  },
}

function suggestion({ id, name, price }) {
  return `
    <li class="item card">
      <img src="images/${id}.svg" alt="" />
      <div class="description">
        <strong>${name}</strong>
        <span class="muted">${formatPrice(price)}</span>
      </div>
      <button type="button" data-action="add" data-product-id="${id}" aria-label="Add ${name}">Add</button>
    </li>`
}

function render() {
  const others = products.filter(({ id }) => !hasItem(cart, id))
  // Replaces the old rows and buttons entirely, which is why clicks are handled on the document
  // and not on the buttons.
  document.querySelector('#items').innerHTML = cart.items.map(cartItem).join('')
  document.querySelector('#summary').innerHTML = orderSummary(cart)
  document.querySelector('#suggestions').innerHTML = others.map(suggestion).join('')
}

document.addEventListener('click', ({ target }) => {
  // Also finds the button when the click lands on something inside it. The dataset turns
  // data-product-id into productId.
  const data = target.closest('[data-action]')?.dataset
  if (!data) return
  cart = actions[data.action](data)
  render()
})

render()
