/**
 * Asks the media query anew at each call, so a changed system setting counts from the next call
 * on.
 */
export const isMotionReduced = () => matchMedia('(prefers-reduced-motion: reduce)').matches
