/*
 * Checks the cart's sums in cents and its rule against duplicates, without a browser.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addItem, initialCart, totalsOf } from '../public/cart.js'

test('the total is the price of all items plus shipping', () => {
  assert.deepEqual(totalsOf(initialCart), { subtotal: 14900, shipping: 500, total: 15400 })
})

test('a product is added only once', () => {
  const cart = addItem(addItem(initialCart, 'plant'), 'plant')
  // The initial cart has three items, so whatever was added starts at index 3.
  assert.deepEqual(cart.items.slice(3), [{ productId: 'plant', quantity: 1 }])
})
