import type { CatalogueBrand, CatalogueModel } from '../../../contract/catalogue.ts'
import { useBrandsQuery, useModelsQuery } from '../../foundation/connection/reads.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { ChoiceChips, FieldLabel, InlineButton, LoadState, SearchBox } from '../../foundation/kit/index.ts'
import { nameOf } from '../../foundation/text/translator.ts'
import type { GoodsDraft } from './oldGoods.ts'

interface PickProps {
  category: string
  draft: GoodsDraft
  changeDraft: (changes: Partial<GoodsDraft>) => void
}

/** Chooses a brand, and then one of its models. */
export function CataloguePicker({ category, draft: { brand, model, search }, changeDraft }: PickProps) {
  const brandsQuery = useBrandsQuery(category)
  return (
    <div className="space-y-4">
      {!brandsQuery.data && <LoadState error={brandsQuery.error} retry={brandsQuery.refetch} />}
      {brandsQuery.data && (
        <ChoiceChips
          label="stock.brand"
          options={brandsQuery.data.map(toOption)}
          value={brand?.id}
          onChange={(id) =>
            changeDraft({
              brand: brandsQuery.data.find((row) => row.id === id),
              model: undefined,
              search: '',
            })
          }
        />
      )}
      {brand && (
        <ModelPicker
          brand={brand}
          category={category}
          model={model}
          search={search}
          onSearch={(text) => changeDraft({ search: text })}
          onPick={(pickedModel) => changeDraft({ model: pickedModel })}
        />
      )}
      <InlineButton
        text="old.notListed"
        onClick={() => changeDraft({ typedName: `${brand?.name ?? ''} ${search}`.trim(), model: undefined })}
      />
    </div>
  )
}

const toOption = (row: CatalogueBrand | CatalogueModel) => ({ value: row.id, text: nameOf(row) })

interface ModelProps {
  brand: CatalogueBrand
  category: string
  model: CatalogueModel | undefined
  search: string
  onSearch: (text: string) => void
  onPick: (model: CatalogueModel | undefined) => void
}

function ModelPicker({ brand, category, model, search, onSearch, onPick }: ModelProps) {
  const modelsQuery = useModelsQuery(brand.id, useDebouncedText(search.trim()), category)
  if (model) {
    return (
      <ChoiceChips
        label="stock.model"
        options={[toOption(model)]}
        value={model.id}
        onChange={() => onPick(undefined)}
      />
    )
  }
  return (
    <div className="space-y-2">
      <FieldLabel label="stock.model" />
      <SearchBox value={search} onChange={onSearch} placeholder="common.search" />
      {/* A large brand has hundreds of models. They scroll in an area of their own, so that the sheet stays short. */}
      <div className="h-64 overflow-y-auto">
        {modelsQuery.data ? (
          <ChoiceChips
            options={modelsQuery.data.map(toOption)}
            value={undefined}
            onChange={(id) => onPick(modelsQuery.data.find((row) => row.id === id))}
          />
        ) : (
          <LoadState error={modelsQuery.error} retry={modelsQuery.refetch} />
        )}
      </div>
    </div>
  )
}
