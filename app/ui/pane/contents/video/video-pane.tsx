import '../media/media-stage.css';
import { type ReadonlySignal, useSignal } from '@preact/signals';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import { mediaTimeText } from '../../../../../common/media/media-time.ts';
import type { MediaEntry } from '../../../../../common/records/media-entry.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import { together } from '../../../controls/listen.ts';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { fullTime } from '../../../controls/time-texts.ts';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { playAlone } from '../../../conversation/attachments/playing-audio.ts';
import { BlockPlayer } from '../../../conversation/blocks/media/media-block.tsx';
import { MediaUnplayable, SaveFileButton } from '../../../conversation/blocks/media/media-notes.tsx';
import { draftOf, updateDraft } from '../../../data/drafts/drafts.ts';
import { storedFileUrl, ticketMediaProps } from '../../../data/files/stored-file-url.ts';
import { allOf } from '../../../data/load/first-of.ts';
import { showChatArea } from '../../../foundation/chat-area.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { composerPrefill, fullPane, workspaceSheetOpen } from '../../../foundation/page-signals.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { activeChatId, navigate } from '../../../foundation/routes/router.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { nameAndFacts } from '../media/media-texts.ts';
import { canOpenOnThisPc, openOnPcSection } from '../media/open-on-pc.ts';
import { PaneNote, PaneWaiting } from '../pane-content.tsx';
import { useChatTopic } from '../use-chat-topic.ts';
import { clipToken, groupRenders } from './renders.ts';

export function VideoPane({ tab: { conversationId, fileId } }: { tab: PanelTab<'video'> }) {
  const { videos, error } = useChatVideos(conversationId, fileId);
  // With none chosen, the pane moves on to each new version.
  const [chosenId, setChosenId] = useState(fileId);
  const [failed, setFailed] = useState<string>();
  const player = useRef<HTMLVideoElement>(null);
  const resumeAt = useRef<number>(undefined);
  const playheadMs = useSignal(0);

  const renders = useMemo(() => groupRenders(videos ?? []), [videos]);
  const newest = renders[0]?.latest;
  const video = videos?.find((one) => one.fileId === chosenId && one.kind === 'video') ?? newest;
  const render = renders.find(({ versions }) => video && versions.includes(video));
  const address = video && storedFileUrl(video.previewFileId ?? video.fileId);
  useLayoutEffect(() => setChosenId(fileId), [fileId]);
  useLayoutEffect(() => void (playheadMs.value = 0), [video?.fileId]);

  function choose(version: MediaEntry): void {
    if (version === video) return;
    // A version that has not loaded yet passes on the time that it was to begin at.
    resumeAt.current ??= player.current?.currentTime;
    setFailed(undefined);
    setChosenId(version === newest ? undefined : version.fileId);
  }

  function resume({ currentTarget }: { currentTarget: HTMLVideoElement }): void {
    if (resumeAt.current) currentTarget.currentTime = Math.min(resumeAt.current, currentTarget.duration);
    resumeAt.current = undefined;
  }

  function follow({ currentTarget }: { currentTarget: HTMLVideoElement }): void {
    playheadMs.value = currentTarget.currentTime * secondMs;
  }

  const others = renders.filter((one) => one !== render);
  const menu = useContextMenu(() => [
    ...(video && canOpenOnThisPc() ? [openOnPcSection({ id: video.fileId, name: video.name })] : []),
    {
      title: 'Videos',
      items: others.map(({ latest }) => ({ label: visibleName(latest.name), onSelect: () => choose(latest) })),
    },
  ]);

  if (!video || !videos) {
    return (
      <div class="pane-content">
        {videos && !error ? (
          <PaneNote text="The videos agents make in this chat show up here." />
        ) : (
          <PaneWaiting label="Loading videos" error={error} />
        )}
      </div>
    );
  }
  return (
    <div class="pane-content" {...menu}>
      <div class="media-stage no-swipe">
        {!address && <BlockPlayer key={video.fileId} src={video.fileId} kind="video" />}
        {address && address === failed && (
          <MediaUnplayable
            kind="video"
            fileId={video.fileId}
            size={video.size}
            savesElsewhere
            onRetry={() => setFailed(undefined)}
          />
        )}
        {address && address !== failed && (
          <video
            key={video.fileId}
            ref={player}
            src={address}
            aria-label={video.name}
            controls
            playsInline
            preload="metadata"
            {...ticketMediaProps(address)}
            onPlay={({ currentTarget }) => playAlone(currentTarget)}
            onTimeUpdate={follow}
            onSeeked={follow}
            onLoadedMetadata={resume}
            onError={() => setFailed(address)}
          />
        )}
      </div>
      <footer>
        {render && render.versions.length > 1 && (
          // biome-ignore lint/a11y/useSemanticElements: these buttons are no form.
          <div class="line wrap" role="group" aria-label="Versions">
            {render.versions.map((version, at) => (
              <Button
                key={version.fileId}
                variant="ghost"
                aria-pressed={version === video}
                title={fullTime(version.createdAt)}
                onClick={() => choose(version)}
              >{`v${at + 1}`}</Button>
            ))}
          </div>
        )}
        <small class="ellipsis" title={video.name}>
          {nameAndFacts(video)}
        </small>
        <div class="line">
          {address && (
            <CommentAtButton conversationId={conversationId} video={video} videos={videos} playheadMs={playheadMs} />
          )}
          {!isPcWindow && <SaveFileButton fileId={video.fileId} name={video.name} />}
        </div>
      </footer>
    </div>
  );
}

interface CommentAtProps {
  conversationId: string;
  video: MediaEntry;
  videos: readonly MediaEntry[];
  playheadMs: ReadonlySignal<number>;
}

function CommentAtButton({ conversationId, video, videos, playheadMs }: CommentAtProps) {
  function comment(): void {
    const typed = draftOf(conversationId).text;
    const text = typed + (/\S$/.test(typed) ? '\n' : '') + clipToken(video, playheadMs.peek(), videos);
    updateDraft(conversationId, { text });
    // The pane may lie over the composer.
    fullPane.value = false;
    if (compactLayout.peek()) {
      workspaceSheetOpen.value = false;
      showChatArea(conversationId, false);
    }
    if (activeChatId.peek() !== conversationId) navigate({ view: 'chat', id: conversationId });
    composerPrefill.value = { conversationId, text };
  }
  return <Button icon="chat-text" onClick={comment}>{`Comment at ${mediaTimeText(playheadMs.value)}`}</Button>;
}

/** The chat's videos, and the one named, which may first have been shown in another chat. */
function useChatVideos(conversationId: string, fileId?: string): { videos?: MediaEntry[]; error?: string } {
  const [state, setState] = useState<{ videos?: MediaEntry[]; error?: string }>({});
  useChatTopic(conversationId);
  useEffect(() => {
    let turn = 0;
    /** What was announced since the last list was asked for; its answer may be older. */
    let announced: MediaEntry[] = [];

    async function load(): Promise<void> {
      const mine = ++turn;
      announced = [];
      try {
        const [listed, named] = await Promise.all([
          allOf(
            (part) => rpc.call('media.list', { ...part, conversationId, kind: 'video' }),
            200,
            ({ fileId }) => fileId,
          ),
          fileId ? rpc.call('media.list', { fileIds: [fileId] }).catch(() => []) : [],
        ]);
        if (mine === turn) setState({ videos: latestOfEach([...named, ...listed, ...announced]) });
      } catch (error) {
        if (mine === turn) setState(({ videos }) => ({ videos, error: errorText(error) }));
      }
    }

    function take(entry: MediaEntry): void {
      if (entry.kind !== 'video' || (entry.conversationId !== conversationId && entry.fileId !== fileId)) return;
      announced.push(entry);
      setState((known) => (known.videos ? { videos: latestOfEach([...known.videos, entry]) } : known));
    }

    setState({});
    void load();
    return together(rpc.onOpen(load), rpc.on('media.upserted', take), () => turn++);
  }, [conversationId, fileId]);
  return state;
}

function latestOfEach(entries: MediaEntry[]): MediaEntry[] {
  return [...new Map(entries.map((entry) => [entry.fileId, entry])).values()];
}
