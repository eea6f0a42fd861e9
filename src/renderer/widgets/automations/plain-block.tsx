/** Text for machines, shown as it is: a prompt, a call's arguments, a payload. */
export const PlainBlock = ({ children }: { children: string }) => (
  <pre className="max-h-64 overflow-auto rounded-md border border-line bg-sunken px-2.5 py-1.5 font-mono text-sm wrap-anywhere whitespace-pre-wrap text-secondary">
    {children}
  </pre>
);
