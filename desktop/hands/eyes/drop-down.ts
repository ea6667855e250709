import { Refusal } from '../refusal.ts';
import { type Accessibility, type Ref, toRef } from './accessibility.ts';

const deepest = 3;
const mostChoices = 500;
const shownChoices = 30;

interface Choice {
  ref: Ref;
  name: string;
  /** Its place among all of them, with those that have no name. */
  at: number;
}

/** What a drop-down stands at; nothing where its program doesn't say. */
export async function chosenIn(a11y: Accessibility, ref: Ref): Promise<string | undefined> {
  const [child] = await a11y.ask(ref, 'Selection', 'GetSelectedChild', 'i', 0).catch(() => []);
  const chosen = toRef(child);
  return chosen.path.endsWith('/null') ? undefined : nameOf(a11y, chosen);
}

/** Sets a drop-down to the choice of this name, without opening it. `press`: for one that has to be pressed. */
export async function choose(
  a11y: Accessibility,
  ref: Ref,
  wanted: string,
  press: (choice: Ref) => Promise<void>,
): Promise<void> {
  const choices = await choicesOf(a11y, ref);
  const [choice, ...others] = choices.filter(({ name }) => plain(name) === plain(wanted));
  if (others.length > 0) {
    const why = `The drop-down has ${others.length + 1} choices called "${wanted}": open it with a click and press the right one.`;
    throw new Refusal('conflict', why);
  }
  if (!choice) {
    const offered = choices.slice(0, shownChoices).map(({ name }) => `"${name}"`);
    const more = choices.length > shownChoices ? ' and more: open it with a click to see them all' : '';
    const why =
      offered.length > 0
        ? `It offers ${offered.join(', ')}${more}.`
        : 'It does not say what it offers: open it with a click.';
    throw new Refusal('conflict', `The drop-down has no "${wanted}". ${why}`);
  }
  await a11y.ask(ref, 'Selection', 'SelectChild', 'i', choice.at).catch(() => []);
  if (plain((await chosenIn(a11y, ref)) ?? '') !== plain(wanted)) await press(choice.ref);
}

async function choicesOf(a11y: Accessibility, ref: Ref, depth = 1): Promise<Choice[]> {
  const children = (await a11y.children(ref).catch(() => [])).slice(0, mostChoices);
  const named = await Promise.all(
    children.map(async (child, at) => ({ ref: child, name: await nameOf(a11y, child), at })),
  );
  if (depth === deepest || named.filter(({ name }) => name).length > 1) return named.filter(({ name }) => name);
  const below = await Promise.all(children.map((child) => choicesOf(a11y, child, depth + 1)));
  const inner = below.flat();
  return inner.length > 0 ? inner : named.filter(({ name }) => name);
}

async function nameOf(a11y: Accessibility, ref: Ref): Promise<string> {
  const name = await a11y.property(ref, 'Accessible', 'Name').catch(() => '');
  return typeof name === 'string' ? name.trim() : '';
}

function plain(text: string): string {
  return text.trim().toLowerCase();
}
