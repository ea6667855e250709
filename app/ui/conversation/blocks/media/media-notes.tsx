import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { fileAwayText, phoneSaveLimitText, saveStoredFile } from '../../../data/files/save-stored-file.ts';
import { onPhone } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { failedWith } from '../../../foundation/link/rpc-error.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import type { BlockMediaKind } from './media-kinds.ts';
import { mediaKindWords } from './media-kinds.ts';

/** Stands in the place of media that is not shown. */
export function MediaNote({ text, children }: { text?: string; children?: ComponentChildren }) {
  return (
    <div class="line wrap muted" role="status">
      {children}
      {text && <span>{text}</span>}
    </div>
  );
}

interface MediaUnplayableProps {
  kind: BlockMediaKind;
  fileId?: string;
  size?: number;
  why?: string;
  /** The view around it has a button of its own for saving. */
  savesElsewhere?: boolean;
  /** After a player has failed, which does not say why: the file may only be out of reach. */
  onRetry?(): void;
}

export function MediaUnplayable({ onRetry, ...media }: MediaUnplayableProps) {
  const { kind, fileId, size = 0 } = media;
  const { data: away, loading } = useLoad(
    async () => (onRetry && fileId && size > 0 ? whyAway(fileId, size) : undefined),
    [fileId],
  );
  if (loading) return <MediaNote text={`Loading ${mediaKindWords[kind]}…`} />;
  if (!away) return <MediaOfNoUse {...media} />;
  return (
    <MediaNote text={`Couldn't load this ${mediaKindWords[kind]}. ${away}`}>
      <Button onClick={onRetry}>Try again</Button>
    </MediaNote>
  );
}

/** Nothing where the file can be read. */
async function whyAway(id: string, size: number): Promise<string | undefined> {
  try {
    await rpc.call('files.piece', { id, offset: size - 1 });
    return undefined;
  } catch (error) {
    return failedWith(error, 'not_found') ? fileAwayText : errorText(error);
  }
}

function MediaOfNoUse({ kind, fileId, size = 0, why, savesElsewhere }: MediaUnplayableProps) {
  const way = isPcWindow ? 'Open it' : `${onPhone() ? 'Save it to your phone' : 'Download it'} and open it`;
  const problem = `This ${mediaKindWords[kind]} can't be ${kind === 'image' ? 'shown' : 'played'} here.`;
  return (
    <MediaNote text={[problem, why, fileId && `${way} with another app.`].filter(Boolean).join(' ')}>
      {fileId && !isPcWindow && !savesElsewhere && !phoneSaveLimitText(size) && <SaveFileButton fileId={fileId} />}
    </MediaNote>
  );
}

export function SaveFileButton({ fileId, name }: { fileId: string; name?: string }) {
  const [saving, run] = useBusyAction();
  const [progress, setProgress] = useState(0);
  const save = () =>
    run(async () => {
      setProgress(0);
      const file = await rpc.call('files.get', { id: fileId });
      await saveStoredFile({ ...file, name: name || file.name }, setProgress);
    }, "Couldn't save the file");
  const label = isPcWindow ? 'Save' : onPhone() ? 'Save to phone' : 'Download';
  return (
    <Button icon="download-simple" disabled={saving} onClick={save}>
      {saving ? `Saving…${progress ? ` ${Math.round(progress * 100)} %` : ''}` : label}
    </Button>
  );
}
