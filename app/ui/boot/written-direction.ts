import { options, type VNode } from 'preact';

/** What shows people's words or takes them, by its tag and classes. Of the tags that also hold whole rows, those with one text. */
const texts = /^(b|p|small|td|dd|label|blockquote|input|textarea) |^(span|h\d) (.* )?(ellipsis|title)( |$)/;

/** People write from the left and from the right: each text and each field runs in the direction of its own first letter. */
export function followWrittenDirection(): void {
  const before = options.vnode;
  options.vnode = (vnode) => {
    const { type, props } = vnode as VNode<{ dir?: string; class?: unknown }>;
    if (typeof type === 'string' && texts.test(`${type} ${props.class}`)) props.dir ??= 'auto';
    before?.(vnode);
  };
}
