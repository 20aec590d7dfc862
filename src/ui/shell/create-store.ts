/**
 * Makes the store of one subject. Its state is replaced, never changed in place: a component draws again when the
 * slice it selects is another object.
 */
export { create as createStore } from 'zustand'
