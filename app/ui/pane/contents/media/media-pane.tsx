import './media-stage.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { backoffDelay, backoffTable } from '../../../../../common/backoff.ts';
import { maxPrintChars } from '../../../../../common/desktop/print-limit.ts';
import { wholeAnswerLimit } from '../../../../../common/desktop/shell-addresses.ts';
import { errorText } from '../../../../../common/errors.ts';
import { fileKind, textKind } from '../../../../../common/paths/file-kind.ts';
import type { PathEntry } from '../../../../../common/records/path.ts';
import type { StoredFile } from '../../../../../common/records/stored-file.ts';
import { mebibyte, sizeAgainstLimit } from '../../../../../common/sizes.ts';
import { encodingOf } from '../../../../../common/text/text-encoding.ts';
import { Button } from '../../../controls/button.tsx';
import { Centered, EmptyState } from '../../../controls/empty-state.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { Icon } from '../../../controls/icon.tsx';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { useMediaFacts } from '../../../conversation/attachments/use-media-facts.ts';
import { BlockImage, BlockPlayer } from '../../../conversation/blocks/media/media-block.tsx';
import { SaveFileButton } from '../../../conversation/blocks/media/media-notes.tsx';
import { readFileBlob } from '../../../data/files/read-file.ts';
import { storedFileUrl } from '../../../data/files/stored-file-url.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { errorDetails } from '../../../foundation/link/rpc-error.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { usePaneSpace } from '../../pane-space.ts';
import { nameMediaTab } from '../../tabs/open-pane.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { chooseMedia, takeMediaChoice } from '../open-tabs.ts';
import { PaneNote, PaneScroller, PaneWaiting } from '../pane-content.tsx';
import { PathNotFound } from '../path-not-found.tsx';
import { pathPlaceOf } from '../path-place.ts';
import { pollWithBackoff } from '../poll-with-backoff.ts';
import { useMediaPosition } from '../positions/use-media-position.ts';
import { useScrollPosition } from '../positions/use-scroll-position.ts';
import { CsvTable } from '../reading/csv-table.tsx';
import { HtmlFrame } from '../reading/html-frame.tsx';
import { MarkdownFile } from '../reading/markdown-file.tsx';
import { PlainText } from '../reading/plain-text.tsx';
import { isTableName } from '../reading/read-table.ts';
import { MediaLibraryPane } from './media-library-pane.tsx';
import { mediaOpenHint, nameAndFacts } from './media-texts.ts';
import { canOpenOnThisPc, openOnPcSection, openOnThisPc } from './open-on-pc.ts';

/** As wide as the pane, and without the viewer's list of pages. */
const pdfView = '#view=FitH&navpanes=0';

const textLimit = 2 * mebibyte;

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
  const pcFile = file && { id: file.id, name: file.name, path: ownPath };
  const root = useRef<HTMLDivElement>(null);
  useScrollPosition(tab.id, root);
  useMediaPosition(tab.id, root);
  const menu = useContextMenu(() => (pcFile ? [openOnPcSection(pcFile)] : []));
  useEffect(() => {
    if (file) nameMediaTab(tab.id, file.name, space, fileKind(file.mime, file.name) === 'video');
  }, [file?.id, file?.name]);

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
    // The viewer saves it under the address's last part.
    return <iframe class="html-frame" title={name} src={storedFileUrl(id) + encodeURIComponent(name) + pdfView} />;
  if (kind === 'pdf' && textPreview)
    return (
      <PaneScroller label="File text">
        <PlainText text={textPreview} />
        <small>{`Its text begins like this. ${mediaOpenHint(size)}`}</small>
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

function StoredTextPreview({ file, kind }: { file: StoredFile; kind: 'markdown' | 'html' | 'plain' }) {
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

interface MediaFile {
  file?: StoredFile;
  error?: string;
  /** The path does not exist; these may have been meant. */
  near?: PathEntry[];
  /** Showing it would store a copy where every agent can read it, which only the person may decide. */
  closed?: boolean;
  /** Of the path's content, read before the file was stored. */
  stamp?: string;
}

/** The stored record of a media tab's file. A path's file is stored for it. */
function useMediaFile({ fileId, path = '', device, name }: PanelTab<'media'>): MediaFile & { allow(): void } {
  const [state, setState] = useState<MediaFile>({});
  const [retries, setRetries] = useState(0);
  const place = pathPlaceOf({ path, device });
  const retry = () => setRetries((count) => count + 1);

  async function load(): Promise<MediaFile> {
    try {
      if (fileId) return { file: await rpc.call('files.get', { id: fileId }) };
      const { stamp } = (await rpc.call('files.readPath', place).catch(() => undefined)) ?? {};
      const file = await rpc.call('files.uploadPath', { ...place, unasked: !takeMediaChoice(place) });
      return { file, stamp };
    } catch (error) {
      const read = fileId ? undefined : await rpc.call('files.readPath', place).catch(() => undefined);
      if (read?.state === 'missing') return { near: read.near ?? [] };
      return errorDetails(error).closedToAgents ? { closed: true } : { error: errorText(error) };
    }
  }

  useEffect(() => {
    let shown = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    void load().then((loaded) => {
      if (!shown) return;
      setState(loaded);
      if (loaded.error && device) timer = setTimeout(retry, backoffDelay(retries + 1, backoffTable.link));
    });
    return () => {
      shown = false;
      clearTimeout(timer);
    };
  }, [fileId, path, device, retries]);
  const { stamp } = state;
  useEffect(() => {
    if (!stamp) return;
    return pollWithBackoff(async () => {
      const isNew = (await rpc.call('files.readPath', { ...place, since: stamp })).state !== 'same';
      if (isNew) retry();
      return isNew;
    });
  }, [stamp]);
  // A choice made while the file was on screen caused no read.
  useEffect(() => () => void takeMediaChoice(place), []);
  useEffect(() => (state.error ? rpc.onOpen(retry) : undefined), [state.error]);

  const { file } = state;
  return {
    ...state,
    // The store knows a content by the first name it came with; the person may have opened it under another.
    file: file && fileId && name ? { ...file, name } : file,
    allow() {
      chooseMedia(place);
      setState({});
      retry();
    },
  };
}
