const SIGN_IN = "The server has no such repository, or your account can't read it."

/** Explanations for someone who adds a project, by the error message of git or the system. */
const EXPLANATIONS: [RegExp, string][] = [
  [
    /protocol must be https|^Invalid URL/,
    'Use the address that begins with https://. For any other, run git clone in a terminal, then choose the folder with "New project".',
  ],
  [
    /already exists and is not an empty directory/,
    'There is something at this place already. Choose another destination.',
  ],
  [/could not read (Username|Password)|Authentication failed|repository .*not found|error: 40[134]/i, SIGN_IN],
  [/could not resolve host|unable to access/i, "The server can't be reached. Check the address and your connection."],
  [
    /permission denied|EACCES|EPERM|EROFS|read-only file system/i,
    "Ivra can't write to this place. Choose a directory that is yours.",
  ],
  [/no space left|ENOSPC/i, 'The disk is full.'],
]

export function explainFailure(message: string): string | undefined {
  return EXPLANATIONS.find(([pattern]) => pattern.test(message))?.[1]
}
