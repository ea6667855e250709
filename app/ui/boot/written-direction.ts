import { options, type VNode } from 'preact';

/** What shows people's words or takes them, by its tag and classes. Of the tags that also hold whole rows, those with one text. */
const texts = /^(b|p|small|td|dd|label|blockquote|input|textarea) |^(span|h\d) (.* )?(ellipsis|title)( |$)/;

/** People write from the left and from the right: each text and each field runs in the direction of its own first letter, but a sentence of the app's own. */
export function followWrittenDirection(): void {
  const before = options.vnode;
  options.vnode = (vnode) => {
    const { type, props } = vnode as VNode<{ dir?: string; class?: unknown; children?: unknown }>;
    if (typeof type === 'string' && texts.test(`${type} ${props.class}`))
      props.dir ??= isOurs(props.children) ? 'ltr' : 'auto';
    before?.(vnode);
  };
}

/** "{name} is next", whatever the name is written in. */
function isOurs(pieces: unknown): boolean {
  return (
    Array.isArray(pieces) && pieces.some((piece, at) => at > 0 && typeof piece === 'string' && /[a-z]/.test(piece))
  );
}
