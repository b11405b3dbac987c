/** A shop's name, and quietly its city. */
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
