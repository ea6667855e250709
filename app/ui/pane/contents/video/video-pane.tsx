import { useSignal } from '@preact/signals';
import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import type { MediaEntry } from '../../../../../common/records/media-entry.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { fullTime } from '../../../controls/time-texts.ts';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { playAlone } from '../../../conversation/attachments/playing-audio.ts';
import { BlockPlayer } from '../../../conversation/blocks/media/media-block.tsx';
import { MediaUnplayable, SaveFileButton } from '../../../conversation/blocks/media/media-notes.tsx';
import { storedFileUrl, ticketMediaProps } from '../../../data/files/stored-file-url.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { nameAndFacts } from '../media/media-texts.ts';
import { canOpenOnThisPc, openOnPcSection } from '../media/open-on-pc.ts';
import { PaneNote, PaneWaiting } from '../pane-content.tsx';
import { CommentAtButton } from './comment-at-button.tsx';
import { groupRenders } from './renders.ts';
import { useChatVideos } from './use-chat-videos.ts';
import '../media/media-stage.css';

const listedRenders = 12;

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

  const others = renders.filter((one) => one !== render).slice(0, listedRenders);
  const menu = useContextMenu(() => [
    ...(video && canOpenOnThisPc() ? [openOnPcSection({ id: video.fileId })] : []),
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
        {address && address === failed && <MediaUnplayable kind="video" fileId={video.fileId} savesElsewhere />}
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
