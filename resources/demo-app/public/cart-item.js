/*
 * Turns one cart entry into the HTML of a list row, taking the name and picture from the catalog
 * and the price from the quantity.
 */
import { priceOf } from './cart.js'
import { findProduct, formatPrice } from './catalog.js'

export function cartItem(item) {
  const { id, name, detail } = findProduct(item.productId)
  return `
    <li class="item">
      <img src="images/${id}.svg" alt="" />
      <div class="description">
        <strong>${name}</strong>
        <span class="muted">${detail}</span>
      </div>
      <span class="quantity">Qty ${item.quantity}</span>
      <strong class="price">${formatPrice(priceOf(item))}</strong>
    </li>`
}
