interface HostPicture {
  /** JPEG or PNG. */
  mime: string;
  data: Uint8Array;
  width: number;
  height: number;
}

interface HostKeyframes {
  /** The opening shot and the biggest scene changes come first. */
  frames: (HostPicture & { atMs: number; scene: boolean })[];
  durationMs: number;
  width: number;
  height: number;
}

export interface HostPreview {
  /** A temporary file, which the runtime removes. */
  file: string;
  mime: string;
  width: number;
  height: number;
}

/** The desktop app decodes stored media in hidden windows. Each job fails with an `OstrelError` worded for the person. */
export interface HostMedia {
  /** A window of a recording as 16-bit little-endian mono PCM at 16 kHz. `durationMs` is that of the whole recording. */
  audio?(job: {
    fileId: string;
    mime: string;
    startMs: number;
    maxMs: number;
  }): Promise<{ pcm: Uint8Array; durationMs: number; startMs: number; partial: boolean }>;
  /** The region and what is to be covered are given in fractions. A host that cannot paint them black must fail. */
  image?(job: {
    fileId: string;
    mime: string;
    maxPx: number;
    maxBytes?: number;
    region?: { x: number; y: number; w: number; h: number };
    cover?: { x: number; y: number; w: number; h: number }[];
  }): Promise<HostPicture>;
  keyframes?(job: { fileId: string; mime?: string; frames: number; edge?: number }): Promise<HostKeyframes>;
  preview?(job: { fileId: string; mime: string }): Promise<HostPreview>;
}
