// The kinds of member that the window bridge has. The types of arguments and results exist for the compiler only.
// `Page` is what a page sees of a member; it is given where that differs from what travels.

interface Request<Args extends unknown[], Result> {
  kind: 'request'
  types?: [Args, Result]
}
export interface Command<Args extends unknown[], Page = (...args: Args) => void> {
  kind: 'command'
  types?: [Args]
  page?: Page
}
/** Messages that the main process pushes; a registered one reaches only the pages that asked for it. */
export interface Subscription<Args extends unknown[], Page = Subscribe<Args>> {
  kind: 'subscription'
  registered: boolean
  types?: [Args]
  page?: Page
}
interface SyncRequest<Result, Page = () => Result> {
  kind: 'sync'
  types?: [Result]
  page?: Page
}
/** Fixed when the page loads. */
interface Value<T> {
  kind: 'value'
  types?: [T]
}
/** Made in the page out of other members; nothing travels under its name. */
interface Derived<Page> {
  kind: 'derived'
  page?: Page
}

export type Subscribe<Args extends unknown[]> = (callback: (...args: Args) => void) => () => void

export type Member =
  | Request<unknown[], unknown>
  | Command<unknown[], unknown>
  | Subscription<unknown[], unknown>
  | SyncRequest<unknown, unknown>
  | Value<unknown>
  | Derived<unknown>

export const request = <Args extends unknown[] = [], Result = void>(): Request<Args, Result> => ({ kind: 'request' })
export const command = <Args extends unknown[] = [], Page = (...args: Args) => void>(): Command<Args, Page> => ({
  kind: 'command',
})
export const subscription = <Args extends unknown[] = [], Page = Subscribe<Args>>(): Subscription<Args, Page> => ({
  kind: 'subscription',
  registered: false,
})
export const registeredSubscription = <Args extends unknown[] = [], Page = Subscribe<Args>>(): Subscription<
  Args,
  Page
> => ({
  kind: 'subscription',
  registered: true,
})
export const syncRequest = <Result, Page = () => Result>(): SyncRequest<Result, Page> => ({ kind: 'sync' })
export const value = <T>(): Value<T> => ({ kind: 'value' })
export const derived = <Page>(): Derived<Page> => ({ kind: 'derived' })

/** The type of a member in a page's bridge object. */
export type PageSide<M> =
  M extends Request<infer Args, infer Result>
    ? (...args: Args) => Promise<Result>
    : M extends Value<infer T>
      ? T
      : M extends { page?: infer Page }
        ? Page
        : never

/** A table keyed by `member` or `group.member`, as the nested object that pages use. */
export type PageObject<Table> = {
  [K in keyof Table as K extends `${string}.${string}` ? never : K]: PageSide<Table[K]>
} & {
  [G in GroupOf<keyof Table>]: {
    [K in keyof Table as K extends `${G}.${infer Name}` ? Name : never]: PageSide<Table[K]>
  }
}
type GroupOf<K> = K extends `${infer G}.${string}` ? G : never
