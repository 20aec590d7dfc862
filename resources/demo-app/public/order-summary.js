/*
 * Builds the HTML of the order summary from the cart's totals. Its button carries the action name
 * that the page's click handler looks up, so the two must change together.
 */
import { totalsOf } from './cart.js'
import { findShippingMethod, formatPrice } from './catalog.js'

export function orderSummary(cart) {
  const { subtotal, shipping, total } = totalsOf(cart)
  const method = findShippingMethod(cart.shippingId)
  return `
    <h2>Order summary</h2>
    <dl>
      <dt>Subtotal</dt>
      <dd>${formatPrice(subtotal)}</dd>
      <dt>${method.name} shipping</dt>
      <dd>${formatPrice(shipping)}</dd>
      <dt class="total">Total</dt>
      <dd class="total">${formatPrice(total)}</dd>
    </dl>
    <button type="button" class="primary" data-action="checkOut">Check out</button>`
}
