// Prices are in cents.

export const products = [
  { id: 'notebook', name: 'Linen notebook', detail: 'A5, dotted, 192 pages', price: 1800 },
  { id: 'mug', name: 'Stoneware mug', detail: 'Hand-glazed, 350 ml', price: 2400 },
  { id: 'lamp', name: 'Brass desk lamp', detail: 'Warm light, dimmable', price: 8900 },
  { id: 'plant', name: 'Little rubber plant', detail: 'In a clay pot', price: 1500 },
  { id: 'pencils', name: 'Cedar pencils', detail: 'Set of three, HB', price: 600 },
]

/**
 * The initial cart refers to one of these by id, and the summary shows its name before the word
 * "shipping".
 */
export const shippingMethods = [
  { id: 'standard', name: 'Standard', detail: '4 to 6 days', price: 500 },
  { id: 'express', name: 'Express', detail: '2 days', price: 1200 },
  { id: 'overnight', name: 'Overnight', detail: 'Tomorrow', price: 2500 },
]

/**
 * Gives undefined for an unknown id, and callers read properties of the result at once, so they
 * would throw.
 */
export const findProduct = (id) => products.find((product) => product.id === id)

export const findShippingMethod = (id) => shippingMethods.find((method) => method.id === id)

/**
 * Divides only for display, so sums stay in whole cents: 1800 becomes $18.00.
 */
export const formatPrice = (cents) => (cents / 100).toLocaleString('en-US', { style: 'currency', currency: 'USD' })
