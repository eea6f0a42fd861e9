/*
 * Draws the shell that the connect dialogs share: the mark and title on top, the caller's fields
 * as a form in the body, and the error and buttons in the footer. It keeps no state of the
 * request; the caller says when it is busy or ready and what a submit does.
 */
import { type ReactNode, useId } from 'react';
import { Button } from '../../../kit/button';
import { Dialog } from '../../../kit/dialog';
import { Form } from '../../../kit/form';
import { StatusLine } from '../../../kit/settings/status-line';
import { ProviderMark, type ProviderMarkItem } from '../provider-mark';

interface Props {
  mark: ProviderMarkItem;
  title: string;
  subtitle: string;
  error: string;
  action: string;
  isBusy: boolean;
  isReady: boolean;
  onSubmit: () => void;
  onClose: () => void;
  children: ReactNode;
}

/** The dialog around a form that makes a connection. Its error stays in view while the fields scroll. */
export function ConnectFrame({
  mark,
  title,
  subtitle,
  error,
  action,
  isBusy,
  isReady,
  onSubmit,
  onClose,
  children,
}: Props) {
  // The submit button sits in the footer, outside the form element, so it is tied to the form by
  // this id. Without it, a click would submit nothing.
  const formId = useId();
  return (
    <Dialog
      open
      onClose={onClose}
      label={title}
      title={
        <span className="flex items-center gap-3">
          <ProviderMark item={mark} size={40} />
          <span className="min-w-0">
            {title}
            <span className="block text-ui font-normal tracking-normal text-muted">{subtitle}</span>
          </span>
        </span>
      }
      footer={
        <>
          <StatusLine error={error} className="w-full pt-2" />
          <Button onClick={onClose}>Cancel</Button>
          <Button variant="primary" type="submit" form={formId} busy={isBusy} disabled={!isReady}>
            {action}
          </Button>
        </>
      }
    >
      <Form id={formId} className="flex flex-col gap-3.5" onSubmit={onSubmit}>
        {children}
      </Form>
    </Dialog>
  );
}
