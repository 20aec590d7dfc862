// The few globals that both Node and the browser have and this folder may use.
declare class TextEncoder {
  encode(text?: string): Uint8Array
}
declare class TextDecoder {
  decode(bytes?: Uint8Array, options?: { stream?: boolean }): string
}
/** Each character stands for one byte. */
declare function btoa(bytes: string): string
declare class URL {
  constructor(url: string, base?: string)
  readonly protocol: string
  readonly host: string
  readonly hostname: string
  readonly pathname: string
  readonly search: string
  readonly hash: string
  readonly origin: string
  readonly href: string
}
