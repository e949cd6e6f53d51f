/**
 * Makes the whole of a `relative` card a button. It covers the card rather than containing it, so that the card's
 * own words are still read out and it can hold further controls.
 */
export function CardButton({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <button
      type="button"
      aria-label={label}
      className="absolute inset-0 rounded-[inherit] transition-colors hover:bg-muted"
      onClick={onClick}
    />
  )
}
