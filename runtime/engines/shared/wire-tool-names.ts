import { wireName } from '../../tools/wire-names.ts';

/** A tool's name as model APIs allow it: "chat.list" is "chat__list". */
export function wireToolName(name: string): string {
  return wireName(name)
    .replace(/[^\w-]/g, '_')
    .slice(0, 64);
}

/** Finds the tool of a turn that a model means. */
export class WireToolNames {
  readonly #ours: Map<string, string>;

  constructor(tools: readonly { name: string }[]) {
    const plain = tools.map(({ name }) => [name, name] as const);
    this.#ours = new Map([...plain, ...tools.map(({ name }) => [wireToolName(name), name] as const)]);
  }

  ours(spelled: string): string | undefined {
    return this.#ours.get(spelled);
  }
}
