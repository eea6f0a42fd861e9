/** The mark in the colour of the text around it, without a request for a picture. */
export function LogoMark({ size }: { size: number }) {
  return (
    <svg width={size} height={size} viewBox="0 0 24 24" fill="currentColor" role="img" aria-label="Nuvra">
      <path d="M3.2 3.4C8.9 4.6 11.6 9.6 11.6 20.6H4.4a1.2 1.2 0 0 1-1.2-1.2z" />
      <path d="M20.8 20.6C15.1 19.4 12.4 14.4 12.4 3.4h7.2a1.2 1.2 0 0 1 1.2 1.2z" />
    </svg>
  );
}
