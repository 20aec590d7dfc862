import { expect, it } from 'vitest'
import { createRepository } from '../../../../test/builders/repository'
import { compareBranch } from './compare-worktree'

const FORK = 'https://github.com/mallory/shop.git'
const isFork = true as const

it.each([
  { on: 'its branch', commands: [], branch: 'basket', isOfPr: true },
  { on: 'a copy for a revision', commands: ['checkout -b ada-pr-7-1a2b'], branch: 'ada-pr-7-1a2b', isOfPr: true },
  { on: "another one's copy", commands: ['checkout -b ada-pr-17'], branch: 'ada-pr-17', isOfPr: false },
  { on: 'its renamed branch', commands: ['branch --move cart'], branch: 'cart', isOfPr: true },
  { on: 'a branch begun there', commands: ['checkout -b next --track basket'], branch: 'next', isOfPr: false },
  { on: 'no branch', commands: ['checkout --detach'], branch: '', isOfPr: false },
  { on: "a fork's branch", isFork, commands: [`config branch.basket.remote ${FORK}`], branch: 'basket', isOfPr: true },
  { on: 'a namesake of a fork', isFork, commands: [], branch: 'basket', isOfPr: false },
])('a worktree on $on is on the branch of the pull request: $isOfPr', async ({ commands, branch, isOfPr, ...row }) => {
  const { path, git } = await createRepository()
  git('checkout', '--quiet', '-b', 'basket')
  for (const command of commands) git(...command.split(' '))
  const pr = { number: 7, headRefName: 'basket', isFork: row.isFork }
  expect(await compareBranch(path, pr)).toEqual({ branch, isOfPr })
})
