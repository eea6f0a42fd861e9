/** Stands in the middle of a page that has nothing to show yet. */
export function PageLoading({ children }: { children: string }) {
  return (
    <div role="status" className="flex h-full animate-late items-center justify-center text-muted">
      {children}
    </div>
  );
}
