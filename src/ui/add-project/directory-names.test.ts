import { displayNameOf } from '@shared/display-name'
import { expect, it } from 'vitest'
import { repositoryNameOf, resolveTypedDirectory, slugifyDirectoryName } from './directory-names'

it.each([
  [slugifyDirectoryName, '  My Shop!! ', 'my-shop'],
  [slugifyDirectoryName, 'Café 24', 'caf-24'],
  [slugifyDirectoryName, '---', ''],
  [displayNameOf, '/home/ada/my-cool_project', 'My Cool Project'],
  [displayNameOf, 'C:\\code\\JSONParser', 'Json Parser'],
  [displayNameOf, '/home/ada/', 'Ada'],
  [repositoryNameOf, ' https://github.com/ada/shop.git ', 'shop'],
  [repositoryNameOf, 'https://github.com/ada/shop/', 'repo'],
])('%o makes of "%s" "%s"', (name, text, expected) => expect(name(text)).toBe(expected))

it.each([
  ['/srv/code/ ', '/home/ada', '/srv/code'],
  ['/', '/home/ada', '/'],
  ['~/code', '/home/ada', '/home/ada/code'],
  ['code', '/', '/code'],
  ['code', 'C:\\Users\\ada', 'C:\\Users\\ada\\code'],
  ['D:\\code\\', 'C:\\Users\\ada', 'D:\\code'],
])('takes "%s" in %s for %s', (typed, home, expected) => expect(resolveTypedDirectory(typed, home)).toBe(expected))
