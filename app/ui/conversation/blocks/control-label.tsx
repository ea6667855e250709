import { type ComponentChildren, h } from 'preact';
import { useMemo } from 'preact/hooks';
import { inlineMarkdownHtml } from '../../controls/markdown/markdown-html.ts';

const emphases = ['strong', 'em', 'del', 'code'];

/** Inline Markdown for the face of a control. Links become plain words, so that a press does one thing only. */
export function ControlLabel({ text }: { text: string }) {
  const words = useMemo(() => {
    const template = document.createElement('template');
    template.innerHTML = inlineMarkdownHtml(text);
    return wordsOf(template.content);
  }, [text]);
  return <span>{words}</span>;
}

function wordsOf(parent: Node): ComponentChildren[] {
  return [...parent.childNodes].map((node) => {
    if (!(node instanceof Element)) return node.textContent;
    return emphases.includes(node.localName) ? h(node.localName, null, wordsOf(node)) : wordsOf(node);
  });
}
