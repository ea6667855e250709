import { options } from 'preact';

/** What shows people's words, or takes them. */
const texts = new Set<unknown>(['b', 'p', 'small', 'h1', 'h2', 'h3', 'blockquote', 'input', 'textarea']);

/** People write from the left and from the right: each text and each field runs in the direction of its own first letter. */
export function followWrittenDirection(): void {
  const before = options.vnode;
  options.vnode = (vnode) => {
    const props = vnode.props as { dir?: string; class?: unknown };
    if (texts.has(vnode.type) || (vnode.type === 'span' && /\bellipsis\b/.test(String(props.class))))
      props.dir ??= 'auto';
    before?.(vnode);
  };
}
