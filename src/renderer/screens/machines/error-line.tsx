/** Why an action failed; nothing without a sentence. */
export const ErrorLine = ({ children }: { children: string }) =>
  children && (
    <p role="alert" className="text-sm break-words text-danger-text">
      {children}
    </p>
  );
