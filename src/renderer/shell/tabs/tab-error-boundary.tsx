/*
 * Catches what its children throw while rendering, logs it with the component stack and shows an
 * alert in their place. The button there clears the failure, which mounts the children anew with
 * fresh state; if they throw again, the alert returns.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from '../../kit/button';
import { failureText } from '../../lib/resource';

interface State {
  /**
   * Wrapped in an object, so that even a thrown null or undefined counts as a failure.
   */
  failure: { error: unknown } | null;
}

/** A screen that breaks, or can't be loaded, takes nothing with it but its own tab. */
export class TabErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { failure: null };

  static getDerivedStateFromError(error: unknown): State {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error('[tab] screen crashed', error, componentStack);
  }

  override render(): ReactNode {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return (
      <div role="alert" className="flex min-h-full flex-col items-center justify-center gap-1 p-8 text-center">
        <p className="text-lg font-medium text-ink">This tab hit an error</p>
        <p className="max-w-120 text-sm break-words text-muted">{failureText(failure.error)}</p>
        <Button className="mt-4" onClick={() => this.setState({ failure: null })}>
          Try again
        </Button>
      </div>
    );
  }
}
