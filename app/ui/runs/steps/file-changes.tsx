import { countOf, cutText } from '../../../../common/text/cut-text.ts';
import type { ChangedFile } from './changed-lines.ts';

const mostLines = 300;

/** What a step took out of a file and put into it. */
export function FileChanges({ files, made }: { files: readonly ChangedFile[]; made: boolean }) {
  return files.map(({ path, lines }) => (
    <div key={path} class="file-change">
      <small>{made ? path : `${path} · not changed`}</small>
      <pre dir="ltr">
        {lines.slice(0, mostLines).map(({ mark, text }, index) => {
          const line = `${mark === '-' ? '−' : '+'} ${cutText(text, 500)}\n`;
          return mark === '-' ? <del key={index}>{line}</del> : <ins key={index}>{line}</ins>;
        })}
      </pre>
      {lines.length > mostLines && <small>+{countOf(lines.length - mostLines, 'more line')}</small>}
    </div>
  ));
}
