import { LegalService } from '@shared/schema/havrindel/v1/legal_pb'
import { useEffect, useState } from 'react'
import { useParams } from 'react-router'
import { TitleBar } from '../frame/title-bar'
import { callsOf } from '../structured-calls'
import styles from './legal.module.css'

export function LegalDocumentPage() {
  const isTerms = useParams().doc === 'terms'
  const [text, setText] = useState('')

  useEffect(() => {
    let current = true
    void callsOf(LegalService)
      .getLegalDocuments({})
      .then(({ termsOfService, privacyPolicy }) => {
        if (current) setText(isTerms ? termsOfService : privacyPolicy)
      })
    return () => {
      current = false
    }
  }, [isTerms])

  return (
    <div className={styles.page}>
      <TitleBar>{isTerms ? 'Terms of Service' : 'Privacy Policy'}</TitleBar>
      <main className={styles.document}>{text}</main>
    </div>
  )
}
