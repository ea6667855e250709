import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { asNumber } from '../../../common/json.ts';
import { msToAnswer } from '../../tools/tool-context.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { awaitCondition } from '../../tools/waits/await-condition.ts';
import { waitedText } from '../../tools/waits/wait-after-step.ts';
import { knownWindowTitled } from './known-windows.ts';
import { goneCondition, screenCondition } from './screen-conditions.ts';
import { screenTool } from './screen-tool.ts';

export const waitTool = screenTool({
  name: 'computer.wait',
  description:
    'Waits until an element whose name holds a text shows in a window, or a window whose title holds a text is open – or simply for ms – up to 60 s. Then I get what came, with refs for computer.act.',
  fields: {
    text: filledText(200).maybe().about("Part of an element's name."),
    title: filledText(200)
      .maybe()
      .about("Part of a window's title; with text, the element is looked for in that window."),
    window: is.integer().maybe().about('The window to look in; default the one in front.'),
    ms: is.integer(100, 60_000).maybe().about('How long at most; alone, how long to wait. Default 15 s.'),
  },
  does: 'reads',
  shows: 'inside',
  waits: true,
  watches: {
    surface: 'screen',
    probe({ kind, value }, { args }, context) {
      const window = asNumber(args.window);
      if (kind === 'window') return screenCondition(context, { title: value });
      return kind === 'gone'
        ? goneCondition(context, value, window)
        : screenCondition(context, { text: value, window });
    },
  },
  windows({ text, title, window }, { services }) {
    // Titles are no secret.
    if (!text) return [];
    return title ? [knownWindowTitled(services, title)?.hwnd].filter((hwnd) => hwnd !== undefined) : [window];
  },
  summary({ text, title, ms = 0 }) {
    const awaited = (text ?? title ?? '').slice(0, 60);
    return awaited ? `Wait for "${awaited}"` : `Wait ${Number((ms / 1000).toFixed(1))} s`;
  },
  reversible: true,
  async run({ ms, ...wanted }, context) {
    const isTimed = !wanted.text && !wanted.title;
    if (isTimed && ms === undefined) throwBadRequest('Give text, title or ms.');
    context.status('waiting on the screen');
    const condition = isTimed ? undefined : screenCondition(context, wanted);
    const timeoutMs = Math.min(ms ?? 15_000, msToAnswer(context));
    const waited = await awaitCondition(condition, { timeoutMs, signal: context.signal });
    return waitedText(waited, { condition: !isTimed });
  },
});
