import { useState } from 'react'
import { useSearchParams } from 'react-router'
import type { BalanceGroup } from '../../../contract/reports/parties.ts'
import { type BalanceView, balanceViews } from '../../../contract/reports/values.ts'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { formatWhole } from '../../foundation/format/index.ts'
import { useHistoryState } from '../../foundation/historyState.ts'
import {
  Column,
  Columns,
  DotSeparated,
  Figure,
  Figures,
  ListRow,
  PageHeader,
  SearchBox,
  SegmentedChoice,
  VirtualRows,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { BalanceSide } from '../khata/BalanceTile.tsx'
import { GroupSheet } from './GroupSheet.tsx'
import { bothSides, groupTitle, sideTexts } from './sides.ts'

/** Lists every open amount, grouped by phone or by party. The user can pay or collect each amount here. */
export function BalancesPage() {
  const { pick } = useUiLanguage()
  const [params] = useSearchParams()
  const [view, setView] = useHistoryState(
    'view',
    balanceViews.find((candidate) => candidate === params.get('view')) ?? 'imei',
  )
  const [chosenSide, setChosenSide] = useHistoryState<BalanceSide | undefined>('side', undefined)
  const [search, setSearch] = useHistoryState('q', params.get('q') ?? '')
  const [openedGroup, setOpenedGroup] = useState<BalanceGroup>()
  const q = useDebouncedText(search)
  const { data, error, refetch } = useShopQuery(
    `/api/v1/balances${queryString({ view, direction: chosenSide, q })}`,
    {
      search: Boolean(q),
    },
  )

  const chooseView = (chosenView: BalanceView) => {
    setView(chosenView)
    setOpenedGroup(undefined)
  }
  return (
    <>
      <PageHeader title="bal.title" help="bal.page" />
      <Columns split="narrow-wide">
        <Column isSticky>
          <Figures columns={2}>
            {bothSides.map((side) => (
              <Figure
                key={side}
                label={sideTexts[side].total}
                tone={sideTexts[side].tone}
                value={data && formatWhole(data.totals[side])}
                isFilterActive={side === chosenSide}
                onClick={() => setChosenSide(side === chosenSide ? undefined : side)}
              />
            ))}
          </Figures>
          <div role="group" aria-label={pick('bal.view')}>
            <WithHelp help="bal.views">
              <SegmentedChoice
                options={balanceViews.map((value) => ({ value, text: `bal.views.${value}` }))}
                value={view}
                onChange={chooseView}
              />
            </WithHelp>
          </div>
          <SearchBox value={search} onChange={setSearch} placeholder="bal.search" help="common.search" />
        </Column>
        <Column>
          <VirtualRows
            rows={data?.groups}
            error={error}
            retry={refetch}
            empty={q || chosenSide || view !== 'imei' ? 'common.nothingFound' : 'bal.none'}
            keyOf={({ key }) => key}
          >
            {(group) => (
              <GroupRow
                group={group}
                showsPartyNames={view === 'imei'}
                onOpen={() => setOpenedGroup(group)}
              />
            )}
          </VirtualRows>
        </Column>
      </Columns>
      {openedGroup && (
        <GroupSheet
          // A group that is fully paid is no longer in `data`, but its sheet still shows the receipt.
          group={
            data?.groups.find(({ key }) => key === openedGroup.key) ?? {
              ...openedGroup,
              get: 0,
              give: 0,
              items: [],
            }
          }
          onClose={() => setOpenedGroup(undefined)}
        />
      )}
    </>
  )
}

interface RowProps {
  group: BalanceGroup
  showsPartyNames: boolean
  onOpen: () => void
}

/** Shows the open amounts of one phone or party. The group `unallocated` contains the bills with several phones. */
function GroupRow({ group, showsPartyNames, onOpen }: RowProps) {
  const { pick, cls, dir } = useUiLanguage()
  const partyNames = showsPartyNames ? group.parties.map(({ name }) => name).join(', ') : ''
  return (
    <ListRow
      wrap={group.parties.length < 3}
      // Set the direction. The Urdu title begins with "IMEI", so it would otherwise run from left to right.
      title={group.key === 'unallocated' ? <span dir={dir}>{pick(groupTitle(group))}</span> : group.label}
      sub={
        (group.sub || partyNames) && (
          <DotSeparated>
            {group.sub}
            {partyNames}
          </DotSeparated>
        )
      }
      right={
        <span className="flex flex-col items-end">
          {bothSides.map(
            (side) =>
              group[side] > 0 && (
                <span key={side} className={`flex items-baseline gap-1.5 ${sideTexts[side].colour}`}>
                  <span className={cls('sm')}>{pick(sideTexts[side].shortLabel)}</span>
                  <span className="number font-bold">{formatWhole(group[side])}</span>
                </span>
              ),
          )}
        </span>
      }
      onClick={onOpen}
    />
  )
}
