import { setTimeout as sleep } from 'node:timers/promises';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { is } from '../../../common/fields/is.ts';
import { withSecretNames } from '../../security/secrets/tools/use-secrets.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { computerActor } from '../computer-actor.ts';
import { approveScreenStep } from '../consent/approve-screen-step.ts';
import { hidesValue } from '../elements/render-tree.ts';
import { isForDesktop } from '../input/key-codes.ts';
import { sightOf } from '../sight/sight.ts';
import { actOnElement } from './act-on-element.ts';
import { bringForward } from './asked-windows.ts';
import { windowInFront } from './back-to-work.ts';
import { elementLabel, seenElement } from './element-point.ts';
import { listWindows } from './known-windows.ts';
import { screenTool } from './screen-tool.ts';
import { valuesForScreen } from './typed-secrets.ts';

export const typeTool = screenTool({
  name: 'computer.type',
  description:
    'Types text with the keyboard into the focused element and shows what it holds afterwards. A live app can move the focus while I type; a whole field value goes in at once with computer.act set_value.',
  fields: {
    text: filledText(5000).about('Newlines press Enter.'),
    ref: is.text(20).maybe().about('An element to focus first.'),
  },
  does: 'sends',
  shows: 'inside',
  waitFor: 'screen',
  windows: ({ ref }, context) => [ref ? seenElement(context, ref)?.hwnd : undefined],
  isBlind: ({ ref }) => !ref,
  findsPlace: () => true,
  summary({ text, ref }, context) {
    const into = ref ? ` into ${elementLabel(context, ref)}` : '';
    return withSecretNames(context, `Type ${text.length} characters${into}`, [text], typedHow);
  },
  async run({ text, ref }, context) {
    const { services, signal, status } = context;
    const { computer } = services;
    const asking = { caller: computerActor(context), signal };
    const window = ref && seenElement(context, ref)?.hwnd;
    // An element behind another window takes the focus, but no keys.
    if (window && window !== (await windowInFront(context))) await bringForward(context, window);
    if (ref) await actOnElement(context, { ref, action: 'focus' });
    status('typing');
    const target = await approveScreenStep(context, { action: 'type', value: text, into: window || undefined });
    const secrets = await valuesForScreen(context, text);
    const typed = secrets.fill(text);
    await computer.input.type(typed, { ...asking, target });
    const head = `Typed ${[...typed].length} characters.`;
    const focused = await computer.focused({ ...asking, sight: sightOf(context) }).catch(() => undefined);
    if (!focused) return `${head} I check the field before the next step.`;
    const line = focused.text.replace(/^- /, '');
    const moved = ref && !line.includes(`[ref=${ref}]`) ? `\nThe focus is no longer on ${ref}.` : '';
    const lost = secrets.count === 0 && !arrived(focused.node, typed) ? `\n${lostText}` : '';
    return secrets.mask(`${head}\nNow: ${line}${moved}${lost}`);
  },
});

export const keyTool = screenTool({
  name: 'computer.key',
  description: 'Presses a key or shortcut in the window in front, e.g. "ctrl+s".',
  fields: { keys: filledText(40), repeat: is.integer(1, 50).maybe() },
  does: 'sends',
  shows: 'inside',
  waitFor: 'screen',
  summary: ({ keys, repeat = 1 }) => `Press ${keys}${times(repeat)}`,
  isSeries: ({ keys }) => !isForDesktop(keys),
  isBlind: () => true,
  async run({ keys, repeat = 1 }, context) {
    const { services, signal } = context;
    const target = await approveScreenStep(context, { action: 'press', key: keys });
    await services.computer.input.key(keys, { repeat, target, caller: computerActor(context), signal });
    return `Pressed ${keys}${times(repeat)}.${await openedWindow(context, keys, target)}`;
  },
});

/** A shortcut often opens a dialog, behind which the agent would take its work for done. */
async function openedWindow(context: ToolContext, keys: string, before: number | undefined): Promise<string> {
  if (!/\+|^(enter|return|f\d+|escape)$/i.test(keys)) return '';
  await sleep(opensWithinMs, undefined, { signal: context.signal });
  const front = (await listWindows(context)).find(({ foreground }) => foreground);
  return front && front.hwnd !== before ? `\nNow in front: window ${front.hwnd} "${front.title}"` : '';
}

const opensWithinMs = 400;
const lostText =
  'The field does not hold all that I typed: the program changed it or missed some keys. I put it right with computer.act set_value.';

export const typedHow = 'typed on screen – a screenshot can show it where the field does not hide it';

/** Some fields open only with the first key, and lose the next ones. */
function arrived(node: UiNode, typed: string): boolean {
  const { value, cut } = node;
  if (typeof value !== 'string' || value === '' || cut || hidesValue(node)) return true;
  if (typed.length > 200 || /[\n\t]/.test(typed)) return true;
  const plain = (text: string) => text.replace(/\s+/g, '');
  return plain(value).includes(plain(typed));
}

function times(repeat: number): string {
  return repeat > 1 ? ` ×${repeat}` : '';
}
