const speech = {
  minptime: '10',
  useinbandfec: '1',
  usedtx: '1',
  stereo: '0',
  'sprop-stereo': '0',
  maxaveragebitrate: '40000',
};

/** Asks the other side for sound that suits speech: little of it, none in pauses, and able to lose packets. */
export function speechSdp(sdp: string): string {
  const type = /^a=rtpmap:(\d+) opus\/48000/im.exec(sdp)?.[1];
  if (!type) return sdp;
  const lines = sdp.split('\r\n');
  const start = `a=fmtp:${type} `;
  const old = lines.find((line) => line.startsWith(start));
  const given = (old?.slice(start.length) ?? '').split(';').flatMap((pair) => {
    const [key = '', value = ''] = pair.trim().split('=');
    return key ? [[key, value]] : [];
  });
  const line =
    start +
    Object.entries({ ...Object.fromEntries(given), ...speech })
      .map((pair) => pair.join('='))
      .join(';');
  return lines
    .flatMap((one) => (one === old ? line : !old && one.startsWith(`a=rtpmap:${type} `) ? [one, line] : one))
    .join('\r\n');
}
