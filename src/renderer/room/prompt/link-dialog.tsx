import { useState } from 'react';
import { Button } from '../../kit/button';
import { Dialog } from '../../kit/dialog';
import { Field } from '../../kit/field';
import { Form } from '../../kit/form';
import { Input } from '../../kit/input';
import { InputField } from '../../kit/input-field';
import { normalizeLinkUrl } from './link-address';

export interface LinkDraft {
  text: string;
  url: string;
  /** It stands in the text already. */
  isEdit: boolean;
}

interface Props {
  link: LinkDraft;
  open: boolean;
  onClose: () => void;
  onSave: (text: string, url: string) => void;
}

/** Asks for the words and the address of a link. */
export function LinkDialog({ link, open, onClose, onSave }: Props) {
  const [text, setText] = useState(link.text);
  const [url, setUrl] = useState(link.url);
  const [error, setError] = useState('');

  const submit = () => {
    // A mention or a place in the app is no web address, and stays what it is while only its words change.
    const address = url === link.url ? url : normalizeLinkUrl(url);
    if (address) onSave(text.trim() || address, address);
    else setError('Enter a URL.');
  };

  return (
    <Dialog open={open} onClose={onClose} title={link.isEdit ? 'Edit link' : 'Add link'} className="max-w-100">
      <Form onSubmit={submit} noValidate className="flex flex-col gap-4">
        <InputField label="Text" value={text} placeholder="Link text" onChange={setText} />
        <Field label="URL" error={error}>
          {(control) => (
            <Input
              {...control}
              value={url}
              inputMode="url"
              placeholder="https://"
              autoFocus
              onChange={(event) => {
                setUrl(event.currentTarget.value);
                setError('');
              }}
            />
          )}
        </Field>
        <div className="flex justify-end gap-2">
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary">
            {link.isEdit ? 'Save' : 'Add link'}
          </Button>
        </div>
      </Form>
    </Dialog>
  );
}
