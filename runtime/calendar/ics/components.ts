import type { Turns } from '../../../machine/in-turns.ts';
import { type ContentLine, eachIcsLine, parseContentLine } from './content-line.ts';

/** What stands between a BEGIN and its END. */
export interface IcsComponent {
  name: string;
  props: ContentLine[];
  children: IcsComponent[];
}

/** The root counts. What lies deeper is read over. */
const maxDepth = 8;

/** Properties of other names than `wanted` are left out, so that a large text takes little memory. */
export function* readComponents(text: string, wanted: ReadonlySet<string>): Turns<IcsComponent[]> {
  const root: IcsComponent = { name: '', props: [], children: [] };
  const open = [root];
  yield* eachIcsLine(text, (text) => {
    const line = parseContentLine(text);
    const top = open.at(-1) ?? root;
    if (!line) return;
    const named = line.value.trim().toUpperCase();
    if (line.name === 'BEGIN') {
      const component = { name: named, props: [], children: [] };
      if (open.length <= maxDepth) top.children.push(component);
      open.push(component);
    } else if (line.name === 'END') {
      if (top !== root && top.name === named) open.pop();
    } else if (wanted.has(line.name)) {
      top.props.push(line);
    }
  });
  return root.children;
}

/** The first property of that name. */
export function propOf({ props }: IcsComponent, name: string): ContentLine | undefined {
  return props.find((prop) => prop.name === name);
}

export function propsOf({ props }: IcsComponent, name: string): ContentLine[] {
  return props.filter((prop) => prop.name === name);
}
