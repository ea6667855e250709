const sampleRate = 16_000;

/** A recording in the form that every transcriber reads: one channel of 16-bit samples. */
export async function speechWav(recording: Blob): Promise<Blob> {
  const encoded = await recording.arrayBuffer();
  const decoder = new OfflineAudioContext(1, 1, sampleRate);
  const decoded = await decoder.decodeAudioData(encoded);
  const mixer = new OfflineAudioContext(1, Math.max(1, decoded.length), sampleRate);
  const source = new AudioBufferSourceNode(mixer, { buffer: decoded });
  source.connect(mixer.destination);
  source.start();
  const samples = (await mixer.startRendering()).getChannelData(0);
  const pcm = Int16Array.from(samples, (sample) => Math.max(-1, Math.min(1, sample)) * 0x7fff);
  return new Blob([wavHead(pcm.byteLength), pcm], { type: 'audio/wav' });
}

function wavHead(dataBytes: number): ArrayBuffer {
  const head = new DataView(new ArrayBuffer(44));
  const write = (at: number, text: string) => {
    for (const [index, char] of [...text].entries()) head.setUint8(at + index, char.charCodeAt(0));
  };
  write(0, 'RIFF');
  head.setUint32(4, 36 + dataBytes, true);
  write(8, 'WAVEfmt ');
  head.setUint32(16, 16, true);
  head.setUint16(20, 1, true);
  head.setUint16(22, 1, true);
  head.setUint32(24, sampleRate, true);
  head.setUint32(28, sampleRate * 2, true);
  head.setUint16(32, 2, true);
  head.setUint16(34, 16, true);
  write(36, 'data');
  head.setUint32(40, dataBytes, true);
  return head.buffer;
}
