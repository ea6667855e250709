import { Variant } from '@jellybrick/dbus-next';
import type { ActArgs } from '../../../common/desktop/hands.ts';
import { Refusal } from '../refusal.ts';
import type { Accessibility, Ref } from './accessibility.ts';
import { choose } from './drop-down.ts';
import type { Element } from './read-element.ts';
import { state } from './roles.ts';

/** Names that programs give to what a press does. */
const presses = /^(click|press|activate|jump|open|select|toggle|do ?default|check|uncheck|push)/i;
const others = /focus|context|increase|decrease|increment|decrement|scroll/i;
const mostActions = 10;
const foldings = /expand|collapse|toggle|open/i;
const anywhere = 6;
const [topLeft, bottomRight] = [0, 1];

/** What an element does by itself, without mouse and keys. */
export async function actOnElement(a11y: Accessibility, element: Element, { action, value }: ActArgs): Promise<void> {
  const { ref, node, has } = element;
  if (node.disabled) throw new Refusal('conflict', `The ${node.role} is disabled.`);
  switch (action) {
    case 'invoke':
      return press(a11y, ref, presses);
    case 'set_value':
      return setValue(a11y, element, value ?? '');
    case 'toggle':
      return value === node.toggle ? undefined : press(a11y, ref, presses);
    case 'expand':
    case 'collapse':
      // By itself, anything else would do what a press does.
      if (!has(state.expandable)) throw cannot('does not fold: nothing was done');
      return has(state.expanded) === (action === 'expand') ? undefined : press(a11y, ref, foldings);
    case 'select':
      if (node.role !== 'combobox') return select(a11y, ref);
      if (!value) throw new Refusal('bad_request', 'Name the choice of the drop-down as value.');
      return choose(a11y, ref, String(value), (choice) => press(a11y, choice, presses));
    case 'focus':
      return must(a11y.ask(ref, 'Component', 'GrabFocus'), 'takes no focus');
    case 'scroll_into_view':
      return must(a11y.ask(ref, 'Component', 'ScrollTo', 'u', anywhere), 'cannot be scrolled to');
    case 'scroll': {
      const edge = /up|left|top/i.test(String(value)) ? topLeft : bottomRight;
      return must(a11y.ask(ref, 'Component', 'ScrollTo', 'u', edge), 'does not scroll by itself: use computer.scroll');
    }
    default:
      throw new Refusal('bad_request', `No element can ${action}.`);
  }
}

async function press(a11y: Accessibility, ref: Ref, wanted: RegExp): Promise<void> {
  const [listed] = await a11y.ask(ref, 'Action', 'GetActions').catch(() => []);
  const actions = Array.isArray(listed) ? listed.slice(0, mostActions) : [];
  // The list has their names in the person's language, or without any.
  const names = await Promise.all(
    actions.map(async (_, at) => {
      const [name] = await a11y.ask(ref, 'Action', 'GetName', 'i', at).catch(() => []);
      return String(name ?? '');
    }),
  );
  const named = names.findIndex((name) => wanted.test(name));
  // The first is what a press does, whatever its name, unless that says something else.
  const at = Math.max(0, named);
  const first = names[at];
  if (first === undefined || (named < 0 && others.test(first))) throw cannot('cannot be pressed by itself: click it');
  await must(a11y.ask(ref, 'Action', 'DoAction', 'i', at), 'did not react');
}

async function setValue(a11y: Accessibility, { ref, node }: Element, value: string | number): Promise<void> {
  if (node.role !== 'edit' && Number.isFinite(Number(value)) && value !== '') {
    return a11y.set(ref, 'Value', 'CurrentValue', new Variant('d', Number(value)));
  }
  const set = a11y.ask(ref, 'EditableText', 'SetTextContents', 's', String(value));
  await must(set, 'takes no text this way: click it and type');
}

async function select(a11y: Accessibility, ref: Ref): Promise<void> {
  const [parent] = [await a11y.property(ref, 'Accessible', 'Parent').catch(() => undefined)];
  const [index] = await a11y.ask(ref, 'Accessible', 'GetIndexInParent').catch(() => []);
  if (Array.isArray(parent) && typeof index === 'number') {
    const owner = { name: String(parent[0]), path: String(parent[1]) };
    const [done] = await a11y.ask(owner, 'Selection', 'SelectChild', 'i', index).catch(() => []);
    if (done === true) return;
  }
  await press(a11y, ref, presses);
}

/** The answer is a plain yes or no, or nothing at all. */
async function must(answer: Promise<unknown[]>, otherwise: string): Promise<void> {
  const [done] = await answer.catch((error) => {
    if (error instanceof Refusal) throw error;
    return [false];
  });
  if (done === false) throw cannot(otherwise);
}

function cannot(what: string): Refusal {
  return new Refusal('conflict', `The element ${what}.`);
}
