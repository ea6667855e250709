import { useEffect, useRef } from 'preact/hooks';
import { wholeAnswerLimit } from '../../../../../common/desktop/shell-addresses.ts';
import { fileKind, textKind } from '../../../../../common/paths/file-kind.ts';
import type { StoredFile } from '../../../../../common/records/stored-file.ts';
import { Button } from '../../../controls/button.tsx';
import { Centered, EmptyState } from '../../../controls/empty-state.tsx';
import { Icon } from '../../../controls/icon.tsx';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { useMediaFacts } from '../../../conversation/attachments/use-media-facts.ts';
import { BlockImage, BlockPlayer } from '../../../conversation/blocks/media/media-block.tsx';
import { SaveFileButton } from '../../../conversation/blocks/media/media-notes.tsx';
import { storedFileUrl } from '../../../data/files/stored-file-url.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { usePaneSpace } from '../../pane-space.ts';
import { renameMedia } from '../../tabs/open-pane.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { PaneNote, PaneScroller, PaneWaiting } from '../pane-content.tsx';
import { PathNotFound } from '../path-not-found.tsx';
import { useMediaPosition } from '../positions/use-media-position.ts';
import { useScrollPosition } from '../positions/use-scroll-position.ts';
import { PlainText } from '../reading/plain-text.tsx';
import { MediaLibraryPane } from './media-library-pane.tsx';
import { mediaOpenHint, nameAndFacts } from './media-texts.ts';
import { canOpenOnThisPc, openOnPcSection, openOnThisPc } from './open-on-pc.ts';
import { StoredTextPreview } from './stored-text-preview.tsx';
import { useMediaFile } from './use-media-file.ts';
import './media-stage.css';

/** As wide as the pane, and without the viewer's list of pages. */
const pdfView = '#view=FitH&navpanes=0';

export function MediaTab({ tab }: { tab: PanelTab<'media'> }) {
  return tab.fileId || tab.path ? <MediaPane tab={tab} /> : <MediaLibraryPane />;
}

function MediaPane({ tab }: { tab: PanelTab<'media'> }) {
  const space = usePaneSpace();
  const { file, error, near, closed, allow } = useMediaFile(tab);
  const factsOf = useMediaFacts(file ? [file.id] : []);
  const { path = '' } = tab;
  const ownPath = tab.device ? undefined : tab.path;
  const opens = canOpenOnThisPc(ownPath);
  const pcFile = file && { id: file.id, path: ownPath };
  const root = useRef<HTMLDivElement>(null);
  useScrollPosition(tab.id, root);
  useMediaPosition(tab.id, root);
  const menu = useContextMenu(() => (pcFile ? [openOnPcSection(pcFile)] : []));
  useEffect(() => {
    if (file) renameMedia(tab.id, file.name, space, fileKind(file.mime, file.name) === 'video');
  }, [file]);

  function body() {
    if (file) return <FileStage file={file} />;
    if (near) return <PathNotFound tab={{ ...tab, path }} near={near} />;
    if (!closed) return <PaneWaiting label="Loading file" error={error} />;
    return (
      <PaneNote text={`Agents may not read ${visibleName(path)}. Showing it stores a copy that they can read.`}>
        <Button onClick={allow}>Show</Button>
      </PaneNote>
    );
  }

  return (
    <div class="pane-content" ref={root} {...(opens && file && menu)}>
      {body()}
      <footer>
        <small class="ellipsis" title={file?.name}>
          {file && nameAndFacts({ ...factsOf(file.id), ...file })}
        </small>
        {opens && (
          <Button disabled={!file} onClick={() => pcFile && openOnThisPc(pcFile, false)}>
            Open
          </Button>
        )}
        {file && !(isPcWindow && ownPath) && <SaveFileButton fileId={file.id} name={file.name} />}
      </footer>
    </div>
  );
}

function FileStage({ file }: { file: StoredFile }) {
  const { id, name, mime, size, textPreview } = file;
  const kind = fileKind(mime, name);
  const ofText = textKind(mime, name);
  if (kind === 'image' || kind === 'video' || kind === 'audio') {
    return (
      <div class="media-stage no-swipe">
        {kind === 'image' ? <BlockImage src={id} alt={name} /> : <BlockPlayer src={id} kind={kind} />}
      </div>
    );
  }
  // This frame has no sandbox, so it gets nothing that only its name calls a PDF.
  if (isPcWindow && mime.toLowerCase() === 'application/pdf' && size <= wholeAnswerLimit)
    return <iframe class="html-frame" title={name} src={`${storedFileUrl(id)}${pdfView}`} />;
  if (kind === 'pdf' && textPreview)
    return (
      <PaneScroller label="File text">
        <PlainText text={textPreview} />
      </PaneScroller>
    );
  if (ofText) return <StoredTextPreview file={file} kind={ofText} />;
  return (
    <Centered>
      <Icon name="file" size={40} />
      <b class="empty-state">{visibleName(name)}</b>
      <EmptyState>{`Tamsel can't show this kind of file. ${mediaOpenHint(size)}`}</EmptyState>
    </Centered>
  );
}
