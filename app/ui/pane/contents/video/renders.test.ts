import { expect, test } from 'vitest';
import type { MediaEntry } from '../../../../../common/records/media-entry.ts';
import { clipToken, groupRenders } from './renders.ts';

const videosNamed = (...names: string[]) =>
  names.map(
    (name, at): MediaEntry => ({
      fileId: `${at}`.repeat(64),
      name,
      kind: 'video',
      mime: '',
      size: 1,
      createdAt: at,
      updatedAt: at,
    }),
  );

test('versions of a clip form one render, and the one that changed last comes first', () => {
  const videos = videosNamed(
    'intro v2.mp4',
    'outro.mp4',
    'intro_v3_final.mov',
    'v2.mp4',
    'out/Intro (1).mp4',
    'outro-20260301_1200.mp4',
    'outro2.mp4',
  );
  const renders = groupRenders(videos.toReversed());
  expect(renders.map(({ key, versions }) => `${key} ${versions.map(({ createdAt }) => createdAt)}`)).toEqual([
    'outro2 6',
    'outro 1,5',
    'intro 0,2,4',
    'v2 3',
  ]);
});

test('a token names its clip beyond doubt', () => {
  const videos = videosNamed('a [b] @\nc\u202e', 'same', 'same', 'x'.repeat(100));
  expect(videos.map((video) => clipToken(video, 12_440, videos))).toEqual([
    '[a (b)@c @ 0:12.4] ',
    '[same @ 0:12.4 · 11111111] ',
    '[same @ 0:12.4 · 22222222] ',
    `[${'x'.repeat(79)}… @ 0:12.4 · 33333333] `,
  ]);
});
