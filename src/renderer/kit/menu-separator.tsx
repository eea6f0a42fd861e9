export function MenuSeparator() {
  return <hr className="mx-1 my-1 h-px shrink-0 border-0 bg-line" />;
}
