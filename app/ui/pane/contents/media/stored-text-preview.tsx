import { maxPrintChars } from '../../../../../common/desktop/print-limit.ts';
import type { StoredFile } from '../../../../../common/records/stored-file.ts';
import { mebibyte, sizeAgainstLimit } from '../../../../../common/sizes.ts';
import { encodingOf } from '../../../../../common/text/text-encoding.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { readFileBlob } from '../../../data/files/read-file.ts';
import { PaneNote, PaneScroller, PaneWaiting } from '../pane-content.tsx';
import { CsvTable } from '../reading/csv-table.tsx';
import { HtmlFrame } from '../reading/html-frame.tsx';
import { MarkdownFile } from '../reading/markdown-file.tsx';
import { PlainText } from '../reading/plain-text.tsx';
import { isTableName } from '../reading/read-table.ts';
import { mediaOpenHint } from './media-texts.ts';

const textLimit = 2 * mebibyte;

export function StoredTextPreview({ file, kind }: { file: StoredFile; kind: 'markdown' | 'html' | 'plain' }) {
  const { id, name, size, textPreview } = file;
  // A page holds its pictures.
  const previewLimit = kind === 'html' ? maxPrintChars : textLimit;
  const tooLarge = size > previewLimit;
  const { data: text, error } = useLoad(async () => {
    if (tooLarge) return kind === 'html' ? undefined : textPreview;
    const bytes = new Uint8Array(await (await readFileBlob(id, previewLimit)).arrayBuffer());
    return new TextDecoder(encodingOf(bytes)).decode(bytes);
  }, [id]);
  const limitNote = `This file is too large to show here: ${sizeAgainstLimit(size, previewLimit)}. ${mediaOpenHint(size)}`;
  if (text === undefined)
    return tooLarge ? <PaneNote text={limitNote} /> : <PaneWaiting label="Loading file" error={error} />;
  const shown = tooLarge ? 'plain' : isTableName(name) ? 'table' : kind;
  return (
    <PaneScroller label={kind === 'html' ? 'Page' : 'File text'}>
      {shown === 'html' && <HtmlFrame html={text} title={name} />}
      {shown === 'table' && <CsvTable text={text} path={name} rest="save the file to see all of it" />}
      {shown === 'markdown' && <MarkdownFile text={text} />}
      {shown === 'plain' && <PlainText text={text} />}
      {tooLarge && <small>{limitNote}</small>}
    </PaneScroller>
  );
}
