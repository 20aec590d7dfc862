/**
 * The empty export makes TypeScript treat this as a module with its own scope.
 */
export {}
