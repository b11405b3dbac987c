/** A shop's name, followed by its city in a lighter colour. */
export const ShopName = ({ name, city }: { name: string; city: string | null }) => (
  <>
    <bdi>{name}</bdi>
    {city && (
      <span className="font-normal text-muted">
        {' · '}
        <bdi>{city}</bdi>
      </span>
    )}
  </>
)
