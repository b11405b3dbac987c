import type { UseQueryResult } from '@tanstack/react-query'
import { Pencil } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import type { CatalogueRow } from '../../../contract/catalogue.ts'
import { normalizeGoodsText, searchGoods } from '../../../contract/search.ts'
import {
  catalogueEdits,
  useBrandsQuery,
  useColoursQuery,
  useModelsQuery,
  useStoragesQuery,
} from '../../foundation/connection/reads.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { parseStorageSize } from '../../foundation/format/index.ts'
import {
  ChoiceChips,
  FieldLabel,
  hasMouse,
  LabelledSelect,
  LoadState,
  NumberField,
  onEnter,
  QuickAdd,
  TextField,
} from '../../foundation/kit/index.ts'
import { nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { LineProps } from './line.ts'

/*
 * The form fields for brand, model, storage, memory and colour. Their choices come from the shop's catalogue, and the user can
 * add missing ones.
 */

const toOptions = (rows: CatalogueRow[] = []) => rows.map((row) => ({ value: row.id, text: nameOf(row) }))

interface NameProps extends LineProps {
  /** The phone is bought locked. Show Apple first, because most locked phones are iPhones. */
  isLockedPhone?: boolean
}

export function BrandAndModel({ line, changeLine, isLockedPhone = false }: NameProps) {
  const brandsQuery = useBrandsQuery(line.category)
  const modelFieldRef = useRef<HTMLDivElement>(null)
  const [hasUserChosen, setHasUserChosen] = useState(false)
  const rankAppleFirst = ({ name }: CatalogueRow) => Number(isLockedPhone && /apple/i.test(name))
  const sortedBrands = [...(brandsQuery.data ?? [])].sort((a, b) => rankAppleFirst(b) - rankAppleFirst(a))
  function chooseBrand({ id, name }: CatalogueRow) {
    setHasUserChosen(true)
    changeLine({ brand_id: id, brand_name: name, model_id: '', model_name: '' })
    // The long list of brands has just collapsed, so scroll to the models.
    requestAnimationFrame(() => modelFieldRef.current?.scrollIntoView?.({ block: 'nearest' }))
  }
  return (
    <>
      <ChoiceChips
        label="stock.brand"
        help="device.brand"
        options={toOptions(sortedBrands)}
        value={line.brand_id}
        onChange={(id) => chooseBrand(sortedBrands.find((brand) => brand.id === id)!)}
      >
        <QuickAdd
          label="catalogue.newBrand"
          placeholder="catalogue.namePh"
          onAdd={async (name) => chooseBrand(await catalogueEdits.add('brands', { name }))}
        />
      </ChoiceChips>
      <CatalogueLoadState query={brandsQuery} />
      {line.brand_id && (
        <div ref={modelFieldRef}>
          {' '}
          <ModelField
            key={line.brand_id}
            line={line}
            changeLine={(changes) => {
              setHasUserChosen(true)
              changeLine(changes)
            }}
            isLockedPhone={isLockedPhone}
            // Don't focus the search on a phone, because the keyboard would cover the models.
            takesFocus={hasUserChosen && hasMouse()}
          />
        </div>
      )}
    </>
  )
}

function ModelField({ line, changeLine, isLockedPhone, takesFocus }: NameProps & { takesFocus: boolean }) {
  const { pick } = useUiLanguage()
  const [search, setSearch] = useState('')
  const { models, allModelsQuery } = useMatchingModels(line, search.trim())
  const chooseModel = ({ id, name }: CatalogueRow) => changeLine({ model_id: id, model_name: name })

  if (line.model_id) {
    return (
      <div>
        <FieldLabel label="stock.model" help="device.model" />
        <button
          type="button"
          aria-pressed
          // biome-ignore lint/a11y/noAutofocus: this button replaces the search field, which had the focus
          autoFocus={takesFocus}
          onClick={() => changeLine({ model_id: '' })}
          className="choice flex min-h-14 w-full items-center justify-between gap-3 rounded-control px-4 text-lg font-semibold"
        >
          <bdi>{line.model_name}</bdi>
          <Pencil size={18} />
        </button>
      </div>
    )
  }
  return (
    <div className="space-y-2">
      <TextField
        label="stock.model"
        help="device.model"
        placeholder={pick(isLockedPhone ? 'locked.findModel' : 'common.search')}
        autoComplete="off"
        autoFocus={takesFocus}
        value={search}
        onChange={setSearch}
        // Enter must not submit the form.
        onKeyDown={onEnter(() => {})}
      />
      <div className="max-h-60 overflow-y-auto">
        <ChoiceChips
          options={toOptions(models)}
          value=""
          onChange={(id) => chooseModel(models.find((model) => model.id === id)!)}
        />
      </div>
      {!models.length && <CatalogueLoadState query={allModelsQuery} />}
      <QuickAdd
        key={search}
        label="catalogue.newModel"
        placeholder="catalogue.namePh"
        initial={search}
        onAdd={async (name) => {
          chooseModel(
            await catalogueEdits.add('models', { name, brand_id: line.brand_id, category: line.category }),
          )
          setSearch('')
        }}
      />
    </div>
  )
}

/**
 * Searches the models of a brand. Until the server has answered, and without internet, the models saved on this device are
 * searched.
 */
function useMatchingModels({ brand_id, brand_name, category }: LineProps['line'], search: string) {
  const debouncedSearch = useDebouncedText(search)
  const allModelsQuery = useModelsQuery(brand_id, '', category)
  const { data: serverMatches, isPlaceholderData } = useModelsQuery(brand_id, debouncedSearch, category)
  const toSearchFields = ({ name }: CatalogueRow) => ({ words: normalizeGoodsText(`${brand_name} ${name}`) })
  const cachedMatches = searchGoods(allModelsQuery.data ?? [], search, toSearchFields, (model) => model)
  const models =
    serverMatches && !isPlaceholderData && debouncedSearch === search ? serverMatches : cachedMatches
  return { allModelsQuery, models: models.filter((model) => model.brand_id === brand_id) }
}

/** Explains that a list of the catalogue is empty because it could not be loaded. */
function CatalogueLoadState({
  query: { data, error, refetch, isPaused },
}: {
  query: UseQueryResult
}): ReactNode {
  if (data || !(error || isPaused)) return null
  return <LoadState error={error} retry={refetch} />
}

export function StorageField({ line, changeLine }: LineProps) {
  const storagesQuery = useStoragesQuery()
  return (
    <div className="min-w-0 space-y-2">
      <LabelledSelect
        label="stock.storage"
        help="device.storage"
        options={toOptions(storagesQuery.data)}
        value={line.storage_id}
        onChange={(storage_id) => changeLine({ storage_id })}
      />
      <CatalogueLoadState query={storagesQuery} />
      <QuickAdd
        label="catalogue.newStorage"
        placeholder="catalogue.storagePh"
        valid={(size) => Boolean(parseStorageSize(size))}
        onAdd={async (size) =>
          changeLine({ storage_id: (await catalogueEdits.add('storages', parseStorageSize(size)!)).id })
        }
      />
    </div>
  )
}

export const RamField = ({ line, changeLine }: LineProps) => (
  <NumberField
    label="devx.ram"
    help="device.ram"
    inputMode="numeric"
    maxLength={3}
    value={line.ram_gb}
    onChange={(ram_gb) => changeLine({ ram_gb })}
  />
)

export function ColourField({ line, changeLine }: LineProps) {
  const coloursQuery = useColoursQuery()
  async function addColour(name: string) {
    const existingColour = coloursQuery.data?.find(
      (colour) => colour.name.toLowerCase() === name.toLowerCase(),
    )
    changeLine({ colour_id: (existingColour ?? (await catalogueEdits.add('colours', { name }))).id })
  }
  return (
    <div className="min-w-0 space-y-2">
      <LabelledSelect
        label="stock.colour"
        help="device.colour"
        options={toOptions(coloursQuery.data)}
        value={line.colour_id}
        onChange={(colour_id) => changeLine({ colour_id })}
      />
      <CatalogueLoadState query={coloursQuery} />
      <QuickAdd label="catalogue.newColour" placeholder="catalogue.namePh" onAdd={addColour} />
    </div>
  )
}
