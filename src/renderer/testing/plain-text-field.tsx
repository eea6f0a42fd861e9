/** Stands in for the formatting editor, which jsdom can't lay out. */
export const RichTextField = (props: { ariaLabel: string; value: string; onChange: (text: string) => void }) => (
  <textarea aria-label={props.ariaLabel} value={props.value} onChange={({ target }) => props.onChange(target.value)} />
);
