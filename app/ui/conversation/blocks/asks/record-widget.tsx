import { MarkdownView } from '../../../controls/markdown/markdown-view.tsx';
import { FileHandover } from './upload-widget.tsx';
import type { WidgetProps } from './widget.ts';

/** The page has no recorder yet. The person reads what is wanted, and hands over a recording made elsewhere. */
export function RecordWidget({
  block: { mode, instructions, script, bullets = [], cues = [] },
  submit,
  ...props
}: WidgetProps<'record'>) {
  const lines = [script, ...bullets.map((bullet) => `• ${bullet}`), ...cues.map(({ text }) => text)].filter(Boolean);
  return (
    <>
      {instructions && <MarkdownView text={instructions} />}
      {lines.length > 0 && <p class="script">{lines.join('\n')}</p>}
      <p class="muted">Tamsel can’t record here yet. Record it with another app and add the file.</p>
      <FileHandover
        label="Add a recording"
        accept={mode === 'audio' ? ['audio/*', 'video/*'] : ['video/*']}
        multiple={false}
        send={([file]) => file && submit({ file: file.id, name: file.name, mime: file.mime, size: file.size })}
        {...props}
      />
    </>
  );
}
