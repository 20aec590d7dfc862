/*
 * Shows what each request of a session cost, with a running total, and opens one row at a time for
 * its details. interleaveRequestRows puts requests, subagents and other requests into one list,
 * and the kind of a row decides its cells and whether it can be opened. An opened request shows
 * its content, an opened subagent its own requests. The footer takes its figures from the session
 * data instead of adding up the rows.
 */
import { Badge } from '@mantine/core'
import { friendlyModelName } from '@shared/models'
import { cacheHitRate, type TokenCounts } from '@shared/token-counts'
import { Fragment, useState } from 'react'
import { Disclosure, GrowingRows, TOKEN_COLUMNS, TokenCell, TokenCells } from '../table-parts'
import table from '../tables.module.css'
import { formatDollars } from '../usage-texts'
import { RequestContentPanel } from './request-content-panel'
import styles from './session.module.css'
import {
  interleaveRequestRows,
  type PricedTokens,
  type RequestTableRow,
  type SessionCostData,
} from './session-cost-data'

/**
 * Two more columns surround these, the index and the total cost, hence the spans of COLUMNS.length
 * + 2. The fixed spans of 5 in the footer and 3 in a subagent's row count on four token columns
 * and must change with them.
 */
const COLUMNS = [
  ...TOKEN_COLUMNS,
  { header: 'Cost', tooltip: 'Estimated cost for this request' },
  { header: 'Hit%', tooltip: 'Cache hit rate — percentage of input read from cache' },
]

type OtherRequestsRow = Extract<RequestTableRow, { kind: 'other' }>
/**
 * What remains are requests and subagents. The types of RowCells and RowDetails thus rule out a
 * row that has nothing to open.
 */
type ExpandableRow = Exclude<RequestTableRow, OtherRequestsRow>

const OTHER_REQUESTS_HINT =
  'What Claude Code has counted beyond the requests above, such as web searches, compactions and interrupted answers'

export function RequestCostTable({ data }: { data: SessionCostData }) {
  // One key for the whole table, so opening a row closes the previous one, and clicking the open
  // row clears it.
  const [openKey, setOpenKey] = useState<string>()
  return (
    <table className={`${table.table} ${styles.requests}`} aria-label="Requests">
      <thead>
        <tr>
          <th className={table.text} title="Request index">
            #
          </th>
          {COLUMNS.map(({ header, tooltip }) => (
            <th key={header} title={tooltip}>
              {header}
            </th>
          ))}
          <th title="Cumulative cost up to this request">Total Cost</th>
        </tr>
      </thead>
      <tbody>
        <GrowingRows rows={interleaveRequestRows(data)}>
          {(row) => {
            const isOpen = row.key === openKey
            return (
              <Fragment key={row.key}>
                {row.kind === 'other' ? (
                  <OtherRequestsRows row={row} />
                ) : (
                  <tr className={table.clickable} onClick={() => setOpenKey(isOpen ? undefined : row.key)}>
                    <RowCells row={row} isOpen={isOpen} />
                  </tr>
                )}
                {isOpen && row.kind !== 'other' && <RowDetails row={row} />}
              </Fragment>
            )
          }}
        </GrowingRows>
      </tbody>
      <tfoot>
        <tr>
          <td colSpan={5} className={table.text}>
            TOTAL
          </td>
          <CostCells figures={data.total} />
          <td />
        </tr>
      </tfoot>
    </table>
  )
}

/** Two rows, since the name is too long for the first column. */
function OtherRequestsRows({ row: { request, runningCents } }: { row: OtherRequestsRow }) {
  // The first row spans the table with the name; the second leaves the index cell empty and keeps
  // the figures under their headers.
  return (
    <>
      <tr className={styles.otherRequests}>
        <th colSpan={COLUMNS.length + 2} scope="rowgroup" className={table.text} title={OTHER_REQUESTS_HINT}>
          Other requests, {friendlyModelName(request.model)}
        </th>
      </tr>
      <tr>
        <td />
        <TokenCells tokens={request} />
        <CostCells figures={request} />
        <td className={table.cost}>{formatDollars(runningCents)}</td>
      </tr>
    </>
  )
}

function RowCells({ row, isOpen }: { row: ExpandableRow; isOpen: boolean }) {
  if (row.kind === 'request') {
    const { request } = row
    return (
      <>
        <td className={table.text}>
          <Disclosure isOpen={isOpen} label={`Request ${request.index}`}>
            {request.index}
          </Disclosure>
        </td>
        <TokenCells tokens={request} />
        <CostCells figures={request} />
        <td className={table.cost}>{formatDollars(row.runningCents)}</td>
      </>
    )
  }
  // A subagent has no index, so its badge shows how many requests it made. Its name takes the
  // place of the first three token counts, leaving only the cache reads, and the total cost stays
  // empty because the running total is shown on the other rows.
  const { subagent } = row
  return (
    <>
      <td className={table.text}>
        <Disclosure isOpen={isOpen} label={`Requests of ${subagent.name}`}>
          <Badge color="violet" size="sm" px={5}>
            {subagent.requests.length}
          </Badge>
        </Disclosure>
      </td>
      <td colSpan={3} className={`${table.text} ${table.dimmed}`} title={subagent.name}>
        <i>{subagent.name}</i>
      </td>
      <TokenCell count={subagent.cacheReadTokens} />
      <CostCells figures={subagent} />
      <td />
    </>
  )
}

/**
 * Rendered only for the open row, so the content of a request is not asked for until someone opens
 * it, and is asked for again after closing and reopening.
 */
function RowDetails({ row }: { row: ExpandableRow }) {
  if (row.kind === 'request') {
    return (
      <tr>
        <td colSpan={COLUMNS.length + 2} className={table.panel}>
          <RequestContentPanel sessionId={row.request.sessionId} messageId={row.request.messageId} />
        </td>
      </tr>
    )
  }
  // These rows have the same columns as the main ones but cannot be opened, and their total cost
  // is left empty.
  return row.subagent.requests.map((request) => (
    <tr key={request.messageId} className={table.nested}>
      <td className={table.text}>
        <span className={styles.nestedIndex}>{request.index}</span>
      </td>
      <TokenCells tokens={request} />
      <CostCells figures={request} />
      <td />
    </tr>
  ))
}

/**
 * The hit rate comes from the token counts of the same figures, so for a subagent or the whole
 * session it is not an average of the rates of single requests.
 */
function CostCells({ figures }: { figures: PricedTokens }) {
  return (
    <>
      <td>{formatDollars(figures.costCents)}</td>
      <td className={styles.hitRate}>
        <HitRateBadge tokens={figures} />
      </td>
    </>
  )
}

function HitRateBadge({ tokens }: { tokens: TokenCounts }) {
  // The colour is chosen by the exact rate and only the text is rounded: 89.6 reads 90% but is
  // yellow.
  const rate = cacheHitRate(tokens)
  return <Badge color={hitRateColor(rate)} size="sm" px={5}>{`${rate.toFixed(0)}%`}</Badge>
}

/**
 * Both limits belong to the better colour: exactly 90 is green and exactly 75 is yellow.
 */
function hitRateColor(percent: number): string {
  if (percent >= 90) return 'green'
  return percent >= 75 ? 'yellow' : 'red'
}
