import './markdown-view.css';
import { render } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { openOutside } from '../../foundation/platform.ts';
import { parseRoute } from '../../foundation/routes/route.ts';
import { navigate } from '../../foundation/routes/router.ts';
import { CodeView } from './code-view.tsx';
import { markdownHtml } from './markdown-html.ts';

export function MarkdownView({ text }: { text: string }) {
  const container = useRef<HTMLDivElement>(null);
  const html = markdownHtml(text);
  useLayoutEffect(() => container.current?.addEventListener('click', onMarkdownClick), []);
  useLayoutEffect(() => (container.current ? mountCodeViews(container.current) : undefined), [html]);
  return <div class="md" ref={container} dangerouslySetInnerHTML={{ __html: html }} />;
}

function onMarkdownClick(event: Event): void {
  const address = event.target instanceof Element && event.target.closest('a')?.getAttribute('href');
  if (!address) return;
  event.preventDefault();
  if (address.startsWith('#')) navigate(parseRoute(address));
  else openOutside(address);
}

/** Code inside lists and quotes gets the same view as a fence of its own. Gives the function that unmounts them. */
function mountCodeViews(container: HTMLElement): () => void {
  const hosts = [...container.querySelectorAll('pre:not(.code-view *)')].map((block) => {
    const host = document.createElement('div');
    render(<CodeView code={block.textContent.replace(/\n$/, '')} />, host);
    block.replaceWith(host);
    return host;
  });
  return () => {
    for (const host of hosts) render(null, host);
  };
}
