import { lackedTools, type ToolReader } from '../../tools/offer/lacked-tools.ts';
import type { SystemSection } from './prompt.ts';

export const lackedName = 'lacked';

/** The sections, with the one that says which of the tools named in `text` their reader lacks. */
export function withLacked(sections: readonly SystemSection[], text: string, reader: ToolReader): SystemSection[] {
  const lacked = lackedTools(text, reader);
  const others = sections.filter(({ name }) => name !== lackedName);
  return lacked ? [...others, { name: lackedName, text: `## Tools that I lack\n${lacked}` }] : others;
}
