import { IconButton } from '@ui/shell'
import { Star } from 'lucide-react'
import styles from './form.module.css'

export function StarButton({ filled, label, onClick }: { filled: boolean; label: string; onClick(): void }) {
  return <IconButton icon={Star} label={label} className={filled ? styles.filledStar : styles.star} onClick={onClick} />
}
