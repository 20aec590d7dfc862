// A cart is never changed in place: each operation returns a new one.
import { findProduct, findShippingMethod } from './catalog.js'

/**
 * Both kinds of id must exist in the catalog, since the price lookups read a property of what they
 * find.
 */
export const initialCart = {
  items: [
    { productId: 'notebook', quantity: 2 },
    { productId: 'mug', quantity: 1 },
    { productId: 'lamp', quantity: 1 },
  ],
  shippingId: 'standard',
}

export const hasItem = (cart, productId) => cart.items.some((item) => item.productId === productId)

export function addItem(cart, productId) {
  // A product already in the cart gives back the same cart object, with its quantity as it was.
  return hasItem(cart, productId) ? cart : { ...cart, items: [...cart.items, { productId, quantity: 1 }] }
}

export const priceOf = ({ productId, quantity }) => findProduct(productId).price * quantity

export function totalsOf(cart) {
  // For the initial cart: 2 × 1800 + 2400 + 8900 = 14900 cents.
  const subtotal = cart.items.reduce((sum, item) => sum + priceOf(item), 0)
  const shipping = findShippingMethod(cart.shippingId).price
  return { subtotal, shipping, total: subtotal + shipping }
}
