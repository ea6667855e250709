import { firstPathStart } from '../../../../common/paths/scan-path.ts';
import { openLink } from '../../foundation/addresses.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { parseRoute } from '../../foundation/routes/route.ts';
import { navigate } from '../../foundation/routes/router.ts';
import { classes } from '../classes.ts';
import { closestTo, listen, together } from '../listen.ts';
import { runOrNotify } from '../notices/toasts.ts';
import { writtenAround } from '../written-around.ts';
import { MarkdownContent } from './markdown-content.tsx';
import { inlineMarkdownHtml, markdownHtml } from './markdown-html.ts';
import './markdown-view.css';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';

export function MarkdownView({ text, class: extra }: { text: string; class?: string }) {
  return <CleanHtmlView html={markdownHtml(text)} class={extra} />;
}

/** The HTML must have passed `cleanMarkdownHtml`. */
export function CleanHtmlView({ html, class: extra }: { html: string; class?: string }) {
  return <div class={classes('md', extra)} ref={useMarkdownContent<HTMLDivElement>(html)} />;
}

/** For a short text within a line, a label or a button. */
export function InlineMarkdown({ text, class: extra }: { text: string; class?: string }) {
  if (!text) return null;
  const isPlain = !/[*_`[~<&\\]/.test(text) && firstPathStart(` ${text}`) < 0;
  return isPlain ? <span class={extra}>{text}</span> : <MarkedUpLine text={text} class={extra} />;
}

function MarkedUpLine({ text, class: extra }: { text: string; class?: string }) {
  return (
    <span class={classes('md-inline', extra)} ref={useMarkdownContent<HTMLSpanElement>(inlineMarkdownHtml(text))} />
  );
}

function useMarkdownContent<Container extends HTMLElement>(html: string) {
  const container = useRef<Container>(null);
  const [content] = useState(() => new MarkdownContent());
  useLayoutEffect(() => {
    const element = container.current;
    if (!element) return undefined;
    return together(listen(element, 'click', onMarkdownClick), listen(element, 'keydown', activateOnKey), () =>
      content.clear(),
    );
  }, []);
  useLayoutEffect(() => {
    if (container.current) content.show(html, container.current);
  }, [html]);
  return container;
}

function onMarkdownClick(event: Event): void {
  const link = closestTo(event, 'a');
  const address = link?.getAttribute('href');
  const path = link?.dataset.path;
  if (!address && !path) return;
  event.preventDefault();
  if (address?.startsWith('#')) navigate(parseRoute(address));
  else if (link && address && isPcWindow && 'picture' in link.dataset)
    runOrNotify(async () => (await import('./load-picture.ts')).loadPicture(link, address));
  else if (address) openLink(address);
  else if (path && (event.type === 'keydown' || getSelection()?.isCollapsed !== false)) {
    const written = writtenAround(event);
    void runOrNotify(async () =>
      (await import('../../conversation/attachments/open-path-link.ts')).openPathLink(path, written),
    );
  }
}

function activateOnKey(event: KeyboardEvent): void {
  if (event.key === 'Enter' && closestTo(event, '[data-path]')) onMarkdownClick(event);
}
