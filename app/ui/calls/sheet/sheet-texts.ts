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
  return `Call ${(!wholeSystem && name) || 'everyone'}`;
}

/** Who speaks when nobody in particular was called. */
export function whoSpeaksLine(agents: number, picked: number): string | undefined {
  return picked === 0 && agents > 1 ? "Tamsel brings in who's needed" : undefined;
}

function firstNames(names: readonly string[]): string[] {
  const rest = names.length - namesShown;
  return rest > 1 ? [...names.slice(0, namesShown), `${rest} more`] : [...names];
}
