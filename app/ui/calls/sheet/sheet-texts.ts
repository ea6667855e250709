import { listText } from '../../../../common/text/present-texts.ts';

const namesShown = 2;

interface Called {
  /** Of the one other in a chat. */
  name?: string;
  wholeSystem: boolean;
  picked: readonly string[];
}

/** "Call Ava, Ben and 2 more" */
export function callLabel({ name, wholeSystem, picked }: Called): string {
  if (picked.length > 0) return `Call ${listText(firstNames(picked))}`;
  return wholeSystem ? 'Call the whole company' : `Call ${name ?? 'everyone here'}`;
}

/** Who speaks when nobody in particular was called. */
export function razeLine(agents: number, wholeSystem: boolean, picked: number): string | undefined {
  if (picked > 0 || agents < 2) return undefined;
  return `${wholeSystem ? 'Everyone' : `All ${agents} agents`} can hear you. Raze brings in who is needed.`;
}

function firstNames(names: readonly string[]): string[] {
  const rest = names.length - namesShown;
  return rest > 1 ? [...names.slice(0, namesShown), `${rest} more`] : [...names];
}
