// @vitest-environment happy-dom
import { act, renderHook, waitFor } from '@testing-library/react'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../test/builders/page-main-process'
import { useModelOptions } from './use-model-options'

it("adds the connected providers' models, and keeps them when a later listing fails", async () => {
  const all = [{ id: 'mistral', name: 'Mistral', models: { large: { id: 'large', name: 'Large' } } }]
  mainProcess.answer('opencode.listProviders', () => ({ all, connected: ['mistral'] }))
  const { result } = renderHook(() => useModelOptions({ modelRegistry: '', favoriteModels: 'broken' }))
  await waitFor(() => expect(result.current.loading).toBe(false))

  mainProcess.answer('opencode.listProviders', () => Promise.reject(new Error('Unreachable')))
  await act(result.current.refresh)
  expect(result.current).toMatchObject({ loading: false, favoriteModels: [] })
  expect(result.current.modelOptions.at(-1)).toMatchObject({ label: 'Large', group: 'Mistral' })
})
