import type { SkillCatalog, SkillImportPreview, SkillVisibility } from '../../../../common/skills';
import { Banner } from '../../../kit/banner';
import { Field } from '../../../kit/field';
import { InputField } from '../../../kit/input-field';
import { Textarea } from '../../../kit/textarea';
import { counted } from '../../../lib/counted';
import { CategoryPill, PublisherMark, SkillSourceBadge } from '../../../widgets/skills/skill-badges';
import { fileSize } from '../labels';
import { CategorySelect, SourceLink, TagList, VisibilitySelect } from '../skill-fields';

/** A preview with what the person has made of its suggestions. */
export interface ImportChoice {
  preview: SkillImportPreview;
  name: string;
  description: string;
  categoryId: string;
  visibility: SkillVisibility;
}

interface Props {
  choice: ImportChoice;
  catalog: SkillCatalog | null;
  onChange: (change: Partial<ImportChoice>) => void;
}

export function PreviewStep({ choice, catalog, onChange }: Props) {
  const { preview } = choice;
  return (
    <>
      <SourceCard preview={preview} />
      <InputField label="Name" autoFocus value={choice.name} onChange={(name) => onChange({ name })} />
      <Field label="Description">
        {(control) => (
          <Textarea
            {...control}
            rows={2}
            value={choice.description}
            onChange={(event) => onChange({ description: event.target.value })}
          />
        )}
      </Field>
      <div className="grid grid-cols-2 gap-3">
        <Field label="Category">
          {(control) => (
            <CategorySelect
              {...control}
              catalog={catalog}
              noneLabel="Choose a category"
              value={choice.categoryId}
              onChange={(categoryId) => onChange({ categoryId })}
            />
          )}
        </Field>
        <Field
          label="Visibility"
          hint={choice.visibility === 'public' && 'Review it yourself: everybody on this server sees it at once.'}
        >
          {(control) => (
            <VisibilitySelect
              {...control}
              publicLabel="Public — review before listing"
              value={choice.visibility}
              onChange={(visibility) => onChange({ visibility })}
            />
          )}
        </Field>
      </div>
      <TagList tags={preview.tags} />
      <section aria-label="Files" className="rounded-lg border border-line">
        <header className="flex h-8 items-center justify-between border-b border-line px-3 text-sm font-medium text-secondary">
          {counted(preview.files.length, 'file')}
          {preview.category && <CategoryPill>{preview.category}</CategoryPill>}
        </header>
        <ul className="max-h-32 overflow-y-auto px-3 py-1.5">
          {preview.files.map(({ path, size }) => (
            <li key={path} className="flex justify-between gap-3 py-0.5 text-sm">
              <span title={path} className="truncate font-mono text-secondary">
                {path}
              </span>
              <span className="shrink-0 text-muted tabular-nums">{fileSize(size)}</span>
            </li>
          ))}
        </ul>
      </section>
      {preview.warnings.length > 0 && (
        <Banner tone="warning">{preview.warnings.map(({ message }) => message).join('\n')}</Banner>
      )}
    </>
  );
}

function SourceCard({ preview }: { preview: SkillImportPreview }) {
  const { publisher, provider, license, sourceName, sourceRef, sourceUrl } = preview;
  return (
    <div className="flex items-center gap-3 rounded-lg border border-line bg-page px-3 py-2">
      <PublisherMark publisher={publisher} size={32} />
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2">
          <span className="max-w-1/2 shrink-0 truncate font-medium text-ink">
            {publisher?.name ?? 'Uploaded skill'}
          </span>
          <SkillSourceBadge provider={provider} />
          {license && <span className="truncate text-xs text-muted">{license}</span>}
        </p>
        <p className="truncate text-sm text-muted">{sourceRef ? `${sourceName} · ${sourceRef}` : sourceName}</p>
      </div>
      <SourceLink href={sourceUrl}>Source</SourceLink>
    </div>
  );
}
