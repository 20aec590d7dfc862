import {
  create,
  type DescMethodUnary,
  fromBinary,
  type MessageInitShape,
  type MessageShape,
  toBinary,
} from '@bufbuild/protobuf'
import type { Page } from 'playwright-core'

export async function callFromPage<M extends DescMethodUnary>(
  page: Page,
  method: M,
  request: MessageInitShape<M['input']>,
) {
  const bytes = [...toBinary(method.input, create(method.input, request))]
  const call = [method.parent.typeName, method.localName, bytes] as const
  const answer = await page.evaluate(
    async ([service, name, request]) => [...(await WindowBridge.rpc.invoke(service, name, new Uint8Array(request)))],
    call,
  )
  return fromBinary(method.output, new Uint8Array(answer)) as MessageShape<M['output']>
}
