import './agent-face.css';
import { memo, useId, useMemo } from 'react';
import type { AgentFaceConfig } from '../../../common/rooms';
import { cn } from '../../lib/cn';
import { normalizeAgentFace } from './agent-face-config';
import { type FaceOptions, renderFace } from './render-face';

interface Props extends FaceOptions {
  face: AgentFaceConfig | null | undefined;
  size?: number;
  className?: string;
}

/** The face of an agent. Its name stands beside it, so the drawing itself says nothing to assistive technology. */
export const AgentFace = memo(function AgentFace({
  face,
  size = 40,
  working = false,
  background = false,
  track = false,
  className,
}: Props) {
  const id = useId().replace(/[^\w-]/g, '');
  const markup = useMemo(
    () => ({ __html: renderFace(normalizeAgentFace(face, 'Agent'), size, id, { working, background, track }) }),
    [face, size, id, working, background, track],
  );
  return (
    <span
      className={cn('agent-face inline-block shrink-0', track && 'track', className)}
      style={{ width: size, height: size }}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: our own drawing; a stored face only chooses among its parts
      dangerouslySetInnerHTML={markup}
    />
  );
});
