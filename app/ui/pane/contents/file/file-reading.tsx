import type { ReadonlySignal } from '@preact/signals';
import { useEffect, useMemo, useState } from 'preact/hooks';
import { textKind } from '../../../../../common/paths/file-kind.ts';
import { PaneScroller } from '../pane-content.tsx';
import type { PathPlace } from '../path-place.ts';
import { CsvTable } from '../reading/csv-table.tsx';
import { frontMatterAsFence } from '../reading/front-matter.ts';
import { HtmlFrame } from '../reading/html-frame.tsx';
import { MarkdownFile } from '../reading/markdown-file.tsx';
import { isTableName } from '../reading/read-table.ts';

const labels = { table: 'Table', html: 'Page', markdown: 'File text' };
type Reading = keyof typeof labels;

const restMs = 300;

export function readingOf(path: string): Reading | undefined {
  if (isTableName(path)) return 'table';
  const kind = textKind('', path);
  return kind === 'plain' ? undefined : kind;
}

interface FileReadingProps {
  kind: Reading;
  place: PathPlace;
  text: ReadonlySignal<string>;
}

export function FileReading({ kind, place, text: live }: FileReadingProps) {
  const { path } = place;
  // The person may be typing into the same file in another pane.
  const [text, setText] = useState(live.peek());
  useEffect(() => {
    const timer = setTimeout(() => setText(live.peek()), restMs);
    return () => clearTimeout(timer);
  }, [live.value]);
  const view = useMemo(() => {
    if (kind === 'table') return <CsvTable text={text} path={path} rest="Edit shows the whole file" />;
    return kind === 'html' ? (
      <HtmlFrame html={text} title={path} place={place} />
    ) : (
      <MarkdownFile text={frontMatterAsFence(text)} />
    );
  }, [text]);
  return <PaneScroller label={labels[kind]}>{view}</PaneScroller>;
}
