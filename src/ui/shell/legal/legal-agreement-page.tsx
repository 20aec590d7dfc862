import { TitleBar } from '../frame/title-bar'
import { AgreementGate } from './agreement-gate'
import styles from './legal.module.css'

export function LegalAgreementPage() {
  return (
    <div className={styles.page}>
      <TitleBar>Terms of Service and Privacy</TitleBar>
      <main className={styles.gate}>
        <AgreementGate />
      </main>
    </div>
  )
}
