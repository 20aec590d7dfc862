// The kinds of member that the window bridge has. The types of arguments and results exist for the compiler only.

export interface Request<Args extends unknown[], Result> {
  kind: 'request'
  types?: [Args, Result]
}
export interface Command<Args extends unknown[]> {
  kind: 'command'
  types?: [Args]
}
/** Messages that the main process pushes; a registered one reaches only the pages that asked for it. */
export interface Subscription<Args extends unknown[]> {
  kind: 'subscription'
  registered: boolean
  types?: [Args]
}
export interface SyncRequest<Result> {
  kind: 'sync'
  types?: [Result]
}
/** Fixed when the page loads. */
export interface Value<T> {
  kind: 'value'
  types?: [T]
}

export type Member =
  Request<unknown[], unknown> | Command<unknown[]> | Subscription<unknown[]> | SyncRequest<unknown> | Value<unknown>

export const request = <Args extends unknown[] = [], Result = void>(): Request<Args, Result> => ({ kind: 'request' })
export const command = <Args extends unknown[] = []>(): Command<Args> => ({ kind: 'command' })
export const subscription = <Args extends unknown[] = []>(): Subscription<Args> => ({
  kind: 'subscription',
  registered: false,
})
export const registeredSubscription = <Args extends unknown[] = []>(): Subscription<Args> => ({
  kind: 'subscription',
  registered: true,
})
export const syncRequest = <Result>(): SyncRequest<Result> => ({ kind: 'sync' })
export const value = <T>(): Value<T> => ({ kind: 'value' })

/** How a page sees a member. */
export type PageSide<M> =
  M extends Request<infer Args, infer Result>
    ? (...args: Args) => Promise<Result>
    : M extends Command<infer Args>
      ? (...args: Args) => void
      : M extends Subscription<infer Args>
        ? (callback: (...args: Args) => void) => () => void
        : M extends SyncRequest<infer Result>
          ? () => Result
          : M extends Value<infer T>
            ? T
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
