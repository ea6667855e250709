import { errorText } from '../../../../common/errors.ts';
import { fileKind, textKind } from '../../../../common/paths/file-kind.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { Button } from '../../controls/button.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Sheet } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { CodeView } from '../../controls/markdown/code-view.tsx';
import { MarkdownView } from '../../controls/markdown/markdown-view.tsx';
import { Spinner } from '../../controls/spinner.tsx';
import { inMemoryLimit } from '../../data/files/file-urls.ts';
import { readFileBlob } from '../../data/files/read-file.ts';
import { useFileUrl } from '../../data/files/use-file-url.ts';
import { viewedFile } from '../../foundation/page-signals.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { visibleName } from './file-chip.tsx';
import { openingFiles, openStoredFile } from './open-attachment.ts';
import { playAlone } from './playing-audio.ts';
import './file-viewer.css';
import { useState } from 'preact/hooks';

export function FileViewer() {
  const file = viewedFile.value;
  if (!file) return null;
  const { fileId, name, mime, size } = file;
  const View = textKind(mime, name) ? TextFile : MediaFile;
  return (
    <Sheet open class="file-viewer" title={visibleName(name)} width={960} onClose={() => (viewedFile.value = null)}>
      <View key={fileId} file={file} />
      <DialogActions message={byteSizeText(size)} tone="default">
        <Button
          large
          icon="download-simple"
          busy={openingFiles.value.includes(fileId)}
          onClick={() => openStoredFile(file)}
        >
          {isPcWindow ? 'Open' : 'Download'}
        </Button>
      </DialogActions>
    </Sheet>
  );
}

function MediaFile({ file: { fileId, name, mime } }: { file: Attachment }) {
  const { url, error } = useFileUrl(fileId);
  const [broken, setBroken] = useState(false);
  if (!url || broken) return <NotShown problem={broken ? 'This file can’t be shown here.' : error} />;
  const source = { src: url, onError: () => setBroken(true) };
  const kind = fileKind(mime, name);
  if (kind === 'image') return <img {...source} alt={name} />;
  const Player = kind === 'video' ? 'video' : 'audio';
  return (
    <Player
      {...source}
      controls
      onPlay={({ currentTarget }: { currentTarget: HTMLMediaElement }) => playAlone(currentTarget)}
    />
  );
}

/** HTML shows as its source: nothing in a file runs. */
function TextFile({ file: { fileId, name, mime } }: { file: Attachment }) {
  const { data: text, error } = useLoad(async () => (await readFileBlob(fileId, inMemoryLimit)).text(), [fileId]);
  if (text === undefined) return <NotShown problem={error} />;
  return textKind(mime, name) === 'markdown' ? <MarkdownView text={text} /> : <CodeView code={text} />;
}

function NotShown({ problem }: { problem: unknown }) {
  return <div class="not-shown">{problem ? <EmptyState>{errorText(problem)}</EmptyState> : <Spinner />}</div>;
}
