import { options, type VNode } from 'preact';

/** What shows people's words, or takes them. */
const texts = /^(?:b|p|small|h\d|blockquote|input|textarea)$/;

/** People write from the left and from the right: each text and each field runs in the direction of its own first letter. */
export function followWrittenDirection(): void {
  const before = options.vnode;
  options.vnode = (vnode) => {
    const { type, props } = vnode as VNode<{ dir?: string; class?: unknown }>;
    if (typeof type === 'string' && (texts.test(type) || /\bellipsis\b/.test(`${props.class}`))) props.dir ??= 'auto';
    before?.(vnode);
  };
}
