import { useEffect, useState } from 'preact/hooks';
import { cleanMarkdownHtml } from '../../../controls/markdown/markdown-html.ts';
import { CleanHtmlView } from '../../../controls/markdown/markdown-view.tsx';
import { PaneWaiting } from '../pane-content.tsx';
import { countMatches, isHeavyHtml } from './html-weight.ts';
import { SourceInstead } from './plain-text.tsx';
import { layoutLimits, textExtent } from './text-extent.ts';

/** The build puts in the address of `markdown-worker.ts`. */
declare const markdownWorkerAddress: string;

const parseLimitMs = 4000;
/** Each code block and each task's chip is a view of its own, and a chip asks the runtime. */
const maxViews = 1000;

/** A few kilobytes can keep the parser busy for minutes, so it runs where it can be ended. */
export function MarkdownFile({ text }: { text: string }) {
  const [read, setRead] = useState<{ html?: string }>();
  useEffect(() => parseApart(text.replace(/^\uFEFF/, ''), (html) => setRead({ html: cleanOrNothing(html) })), [text]);
  if (!read) return <PaneWaiting label="Loading file" />;
  return read.html === undefined ? <SourceInstead text={text} /> : <CleanHtmlView html={read.html} />;
}

function parseApart(text: string, done: (html?: string) => void): () => void {
  const worker = new Worker(markdownWorkerAddress);
  let timer: ReturnType<typeof setTimeout> | undefined;
  function stop(): void {
    clearTimeout(timer);
    worker.terminate();
  }
  function end(html?: string): void {
    stop();
    done(html);
  }
  worker.onerror = () => end();
  // The worker says null when its code has come: a slow network does not count against the text.
  worker.onmessage = ({ data }: MessageEvent<string | null | undefined>) => {
    if (data === null) timer = setTimeout(end, parseLimitMs);
    else end(data);
  };
  worker.postMessage(text);
  return stop;
}

function cleanOrNothing(html?: string): string | undefined {
  if (html === undefined || isHeavyHtml(html) || countMatches(html, /<pre|<span data-task/g) > maxViews)
    return undefined;
  const words = html.replace(/<[^>]*>/g, '');
  return textExtent(words).longestLine > layoutLimits.longestLine ? undefined : cleanMarkdownHtml(html);
}
