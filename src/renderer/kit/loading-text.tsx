/** Stands in a line whose words are still loading. */
export const LoadingText = ({ children }: { children: string }) => <span className="animate-late">{children}</span>;
