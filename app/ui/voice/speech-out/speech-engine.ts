/** How a line is read: a speaker's number of the PC's voice, or the name of a system voice. */
export interface ReadingOptions {
  ttsVoice?: string;
  language?: string;
}

/** Each line ends by its `onEnd`, once, unless it was stopped before. */
export interface SpeechEngine {
  /** `onSound` tells when sound starts and stops within the line. */
  play(text: string, options: ReadingOptions, onEnd: () => void, onSound: (sounds: boolean) => void): void;
  /** Says how many characters of the line were spoken. */
  stop(): number;
  /** Keeps silent within the line, or goes on with it. */
  pause?(on: boolean): void;
  /** Whether it can do so within the line under way. */
  pauses?(): boolean;
  /** A microphone may hear the line, whatever echo the browser takes out of it. */
  echoes?(): boolean;
  /** The line that probably comes next. */
  ahead?(text: string, options: ReadingOptions): void;
  /** Wakes what makes the voice. */
  warm?(options: ReadingOptions): void;
}
