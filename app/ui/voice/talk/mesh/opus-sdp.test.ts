import { expect, test } from 'vitest';
import { speechSdp } from './call-mesh.ts';

const wished = 'minptime=10;useinbandfec=1;usedtx=1;stereo=0;sprop-stereo=0;maxaveragebitrate=40000';
const offer = (...lines: string[]) => ['v=0', 'a=rtpmap:9 G722/8000', ...lines, 'a=sendrecv', ''].join('\r\n');
const opus = 'a=rtpmap:111 opus/48000/2';

test.each([
  ['changes', offer(opus, 'a=fmtp:111 minptime=20;useinbandfec=0'), offer(opus, `a=fmtp:111 ${wished}`)],
  ['keeps what else stands there', offer(opus, 'a=fmtp:111 cbr=1'), offer(opus, `a=fmtp:111 cbr=1;${wished}`)],
  ['adds', offer(opus), offer(opus, `a=fmtp:111 ${wished}`)],
  ['leaves other sound alone', offer(), offer()],
])('%s', (_, given, sent) => expect(speechSdp(given)).toBe(sent));
