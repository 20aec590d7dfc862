/** Published code that agents look things up in. Beside some of these folders lie files with the user's tokens. */
const LIBRARIES = [
  ...['/usr/include', '/usr/lib', '/usr/share', '/usr/src', '/usr/local/include', '/usr/local/lib', '/usr/local/share'],
  ...['/opt/homebrew/Cellar', '/Library/Developer', '/nix/store'],
  ...['~/.cargo/registry/src', '~/.cargo/git/checkouts', '~/.rustup/toolchains', '~/go/pkg/mod'],
  ...['~/.m2/repository', '~/.gradle/caches/modules-2', '~/.nuget/packages', '~/.pub-cache/hosted'],
  ...['~/.local/lib', '~/.pyenv/versions/**/lib', '~/.rbenv/versions/**/lib', '~/.nvm/versions/**/lib'],
]

/** Without them, an agent that nobody watches would wait for a permission as soon as it reads a library's source. */
export const LIBRARY_RULES = LIBRARIES.map((folder) => `Read(${folder.replace(/^\//, '//')}/**)`)

/** In the project's directory. Many people link these folders into each new worktree. */
export const INSTALLED_PACKAGES = ['**/node_modules/**', '**/site-packages/**']
