import type { JsonRecord } from '../../../common/json-record';
import type { EditReport } from '../edits/told-edit';
import { asRecord, asText } from '../events/json';

/** What OpenCode tells about the files that a call has changed, by their paths. */
export function opencodeEdits(state: JsonRecord): Map<string, EditReport> {
  const metadata = asRecord(state.metadata) ?? {};
  const input = asRecord(state.input) ?? {};
  const path = asText(input.filePath);
  if (Array.isArray(metadata.files)) {
    return new Map(
      metadata.files.map((file) => {
        const movedTo = asText(file?.movePath);
        return [asText(file?.filePath), { patch: asText(file?.patch), ...(movedTo && { movedTo }) }];
      }),
    );
  }
  if (!path) return new Map();
  if (typeof metadata.diff === 'string') return new Map([[path, { patch: metadata.diff }]]);
  if (typeof input.content !== 'string') return new Map();
  return new Map([[path, { after: input.content, ...(metadata.exists === false && { before: null }) }]]);
}
