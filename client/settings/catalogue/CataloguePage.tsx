/*
 * Lets the user switch between four lists and add, rename or delete entries in the one that is
 * shown. The selected kind picks the query, the text checks and the target of each write. Models
 * also need a brand: until one is chosen, neither the add field nor the rows appear. Renaming and
 * deleting each start by storing the row, which opens the matching sheet or dialog. One function
 * turns typed text into a request body, for adding as well as renaming.
 */
import { useMutation } from '@tanstack/react-query'
import { Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { CatalogueKind, CatalogueRow } from '../../../contract/catalogue.ts'
import {
  catalogueEdits,
  useBrandsQuery,
  useColoursQuery,
  useModelsQuery,
  useStoragesQuery,
} from '../../foundation/connection/reads.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatNumber, parseStorageSize } from '../../foundation/format/index.ts'
import {
  Badge,
  BottomSheet,
  ChoiceChips,
  FieldLabel,
  Form,
  HelpButton,
  ListRow,
  LoadState,
  PageHeader,
  QuickAdd,
  SaveButton,
  SegmentedChoice,
  SquareButton,
  TextField,
  VirtualRows,
  WithHelp,
} from '../../foundation/kit/index.ts'

/**
 * Sets the order of the choices at the top. Each value also forms text and help keys such as
 * `catalogue.brands`, so a new kind needs those texts, too.
 */
const kinds: CatalogueKind[] = ['brands', 'models', 'storages', 'colours']

/** Converts the typed text into a request for this list. Returns `undefined` if the text is invalid. */
function nameToRequest(kind: CatalogueKind, typedName: string) {
  // Storage sizes are parsed, not just trimmed: "1.5 tb" gives the name "1.5TB" and 1536
  // gigabytes, while "128 gb big" is invalid. The same result serves as the validity test and as
  // the body, so a text that passes the test can also be sent.
  if (kind === 'storages') return parseStorageSize(typedName)
  return typedName.trim() ? { name: typedName.trim() } : undefined
}

/** Edits the brands, models, storage sizes and colours that the form for units offers. Built-in entries can't be changed. */
export function CataloguePage() {
  const [kind, setKind] = useState<CatalogueKind>('brands')
  // Kept when the user switches to another list, so the brand is still selected when he returns to
  // the models. The `key` further down combines the kind and the brand. When either changes, React
  // mounts the add field and the rows anew, which drops typed text and an old error.
  const [brandId, setBrandId] = useState<string>()
  // Holds the row itself, not just a flag: the sheet exists only while this is set and takes its
  // starting name from it.
  const [rowToRename, setRowToRename] = useState<CatalogueRow>()
  const [rowToDelete, setRowToDelete] = useState<CatalogueRow>()

  const brands = useBrandsQuery()
  // `undefined` if the chosen brand has been deleted in the meantime.
  const brand = brands.data?.find(({ id }) => id === brandId)
  // All four query hooks run on each render, whichever list is shown, because hooks can't be
  // called conditionally. The object then makes the choice by kind.
  const lists = {
    brands,
    models: useModelsQuery(brand?.id),
    storages: useStoragesQuery(),
    colours: useColoursQuery(),
  }
  const { data, error, refetch } = lists[kind]
  // Models are filtered by the chosen brand here, too, so rows of a different brand never appear
  // under it. `model_count` is optional, and the rows show a number only where it is present.
  const rows: (CatalogueRow & { model_count?: number })[] | undefined =
    kind === 'models' ? lists.models.data?.filter(({ brand_id }) => brand_id === brand?.id) : data
  // Only this row gets the help button beside its badge, so the explanation isn't repeated on each
  // built-in entry. The rows below compare by identity, so this must come from the same `rows`
  // array.
  const firstBuiltIn = rows?.find(({ is_global }) => is_global)

  return (
    <>
      <PageHeader title="catalogue.title" help="catalogue.page" />
      <div className="space-y-4">
        <WithHelp help={`catalogue.${kind}`}>
          <SegmentedChoice
            options={kinds.map((value) => ({ value, text: `catalogue.${value}` as const }))}
            value={kind}
            onChange={setKind}
          />
        </WithHelp>
        {kind === 'models' &&
          (brands.data ? (
            <div>
              <FieldLabel label="catalogue.pickBrand" help="catalogue.pickBrand" />
              {/*
               * The list of all brands would fill several screens of a phone, and hide the models below it. So it scrolls in an
               * area of its own.
               */}
              <div className="max-h-48 overflow-y-auto rounded-control border border-line p-2">
                <ChoiceChips
                  options={brands.data.map(({ id, name }) => ({ value: id, text: { en: name } }))}
                  value={brand?.id}
                  onChange={setBrandId}
                />
              </div>
            </div>
          ) : (
            <LoadState error={brands.error} retry={brands.refetch} />
          ))}
        {(kind !== 'models' || brand) && (
          <div key={`${kind} ${brand?.id}`} className="space-y-4">
            <QuickAdd
              label="catalogue.new"
              placeholder={kind === 'storages' ? 'catalogue.storagePh' : 'catalogue.namePh'}
              valid={(typedName) => Boolean(nameToRequest(kind, typedName))}
              onAdd={(typedName) =>
                catalogueEdits.add(kind, {
                  ...nameToRequest(kind, typedName)!,
                  ...(kind === 'models' && { brand_id: brand?.id }),
                })
              }
            />
            <VirtualRows
              rows={rows}
              error={error}
              retry={refetch}
              empty="common.nothingFound"
              keyOf={({ id }) => id}
            >
              {(row) => (
                <ListRow
                  wrap
                  title={row.name}
                  sub={
                    row.model_count !== undefined && (
                      <span className="number">{formatNumber(row.model_count)}</span>
                    )
                  }
                  right={
                    row.is_global ? (
                      <>
                        {row === firstBuiltIn && <HelpButton term="catalogue.builtin" />}
                        <Badge text="catalogue.builtin" />
                      </>
                    ) : (
                      <>
                        <SquareButton
                          icon={<Pencil size={18} />}
                          text="catalogue.rename"
                          tone="bg-surface text-emerald-deep"
                          onClick={() => setRowToRename(row)}
                        />
                        <SquareButton
                          icon={<Trash2 size={18} />}
                          text="catalogue.delete"
                          tone="bg-surface text-payable"
                          onClick={() => setRowToDelete(row)}
                        />
                      </>
                    )
                  }
                />
              )}
            </VirtualRows>
          </div>
        )}
      </div>
      {rowToRename && <RenameSheet kind={kind} row={rowToRename} onClose={() => setRowToRename(undefined)} />}
      {rowToDelete && (
        <ConfirmDelete
          open
          onClose={() => setRowToDelete(undefined)}
          title="catalogue.delete"
          name={rowToDelete.name}
          warn="catalogue"
          onConfirm={() => catalogueEdits.remove(kind, rowToDelete.id)}
        />
      )}
    </>
  )
}

/**
 * Mounted anew for each renaming, so the field starts with the row's current name and without an
 * earlier error. It closes itself only after the server has accepted the new name. After a failure
 * it stays open with the typed text.
 */
function RenameSheet({
  kind,
  row,
  onClose,
}: {
  kind: CatalogueKind
  row: CatalogueRow
  onClose: () => void
}) {
  const [typedName, setTypedName] = useState(row.name)
  // Computed on each keystroke. Undefined means that the text isn't valid for this kind, which
  // disables the save button. For storages, the body also carries the new gigabytes, so the name
  // and the size change together.
  const body = nameToRequest(kind, typedName)
  const renameRow = useMutation({ mutationFn: () => catalogueEdits.rename(kind, row.id, body!) })
  return (
    <BottomSheet open onClose={onClose} title="catalogue.rename">
      <Form onSubmit={() => renameRow.mutate(undefined, { onSuccess: onClose })}>
        <TextField
          label={kind === 'storages' ? 'catalogue.storages' : 'party.name'}
          autoFocus
          value={typedName}
          onChange={setTypedName}
        />
        <SaveButton mutation={renameRow} disabled={!body} />
      </Form>
    </BottomSheet>
  )
}
