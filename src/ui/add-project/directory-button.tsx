import { Button, type ButtonProps } from '@mantine/core'
import { useState } from 'react'

interface Props extends ButtonProps {
  onChosen: (directory: string) => void
}

/** Asks for a directory in the system's dialog. */
export function DirectoryButton({ onChosen, ...button }: Props) {
  const [choosing, setChoosing] = useState(false)

  async function choose() {
    setChoosing(true)
    try {
      const directory = await WindowBridge.selectDirectory()
      if (directory) onChosen(directory)
    } finally {
      setChoosing(false)
    }
  }

  return <Button {...button} disabled={choosing || button.disabled} onClick={choose} />
}
