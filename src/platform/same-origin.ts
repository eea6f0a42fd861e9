/** Whether an address belongs to an origin, by what it means and not by how it begins. */
export function isSameOrigin(url: string, origin: string): boolean {
  return URL.canParse(url) && new URL(url).origin === origin;
}
