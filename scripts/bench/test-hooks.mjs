// Stands in for vitest when a benchmark imports the tests' builders.

/** A builder's servers end with the part's process, and its folders are removed with the part's folder. */
export function onTestFinished() {}
