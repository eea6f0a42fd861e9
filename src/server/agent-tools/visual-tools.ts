import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { showOnce } from '../runs/messages';
import type { RunRow } from '../runs/run';
import { ownText } from '../runs/voices';
import { agentTool, type RoomToolSet } from './tools';
import { EXAMPLE_SPEC, visualGuide } from './visual-guide';
import { readVisualSpec } from './visual-spec';

/** The result of a run that began in a space is a post: what the agent says, and its visuals under it. */
const standsBelow = (run: RunRow | undefined) => Boolean(JSON.parse(run?.details ?? '{}').place);

/** The catalog is a tool of its own, because agent tools drop the inside of large schemas and cut long descriptions. */
export const visualTools = (ctx: ServerContext): RoomToolSet => ({
  origins: ['room'],
  instructions:
    'When an answer is mostly numbers, a trend, a comparison or a schedule, read plove_visual_catalog and show it with plove_show_visual (chart, metrics, table, timeline) beside a short text.',
  tools: [
    agentTool({
      name: 'plove_visual_catalog',
      description: 'Lists what a visual can be made of: every type with its properties, limits and an example.',
      input: z.object({}),
      effect: 'read',
      call: () => ownText(visualGuide()),
    }),
    agentTool({
      name: 'plove_show_visual',
      description: `Shows people a small visual in the chat. Read plove_visual_catalog first. A spec looks like ${JSON.stringify(EXAMPLE_SPEC)}`,
      input: z.object({
        spec: z.looseObject({ root: z.string(), elements: z.record(z.string(), z.unknown()) }),
        caption: z.string().max(240).nullish(),
      }),
      // It is a way of answering: no more a change than the reply's text.
      effect: 'read',
      call(caller, { spec, caption }) {
        showOnce(ctx, caller, ['ui', { spec: readVisualSpec(spec), ...(caption && { caption }) }]);
        const place = standsBelow(caller.run) ? 'below' : 'above';
        return ownText(`People see the visual ${place} what you write next. Don’t repeat its figures in your reply.`);
      },
    }),
  ],
});
