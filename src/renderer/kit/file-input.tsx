import { type ComponentProps, useRef } from 'react';
import { IconButton } from './icon-button';

interface Props extends Omit<ComponentProps<'input'>, 'type' | 'onChange'> {
  onFiles: (files: File[]) => void;
}

/** Out of sight: a click on it, through its `ref`, opens the system's dialog. The same file can be chosen again. */
export const FileInput = ({ onFiles, ...rest }: Props) => (
  <input
    type="file"
    hidden
    onChange={({ target }) => {
      onFiles([...(target.files ?? [])]);
      target.value = '';
    }}
    {...rest}
  />
);

type ButtonProps = Omit<ComponentProps<typeof IconButton>, 'onClick'> & Pick<Props, 'accept' | 'multiple' | 'onFiles'>;

export function FileButton({ accept, multiple, onFiles, ...button }: ButtonProps) {
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton {...button} onClick={() => chooser.current?.click()} />
      <FileInput ref={chooser} accept={accept} multiple={multiple} onFiles={onFiles} />
    </>
  );
}
