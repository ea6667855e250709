import type { ToolContext } from '../tools/tool-context.ts';

/** Who looks at or operates this PC's screen. */
export interface ComputerActor {
  /** One agent from two PCs counts as two. */
  key: string;
  id: string;
  name: string;
  /** The name of the PC that the call came from. */
  fromPc?: string;
}

export function computerActor({ agent: { id, name }, fromPc }: Pick<ToolContext, 'agent' | 'fromPc'>): ComputerActor {
  return fromPc ? { key: `${fromPc}/${id}`, id, name, fromPc } : { key: id, id, name };
}
