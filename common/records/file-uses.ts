/** A chat line that shows a file. Only `media.uses` adds the chat's title and the preview. */
export interface UsingLine {
  id: string;
  conversationId: string;
  chat?: string;
  preview?: string;
}

export interface FileUses {
  messages: UsingLine[];
  /** The kinds of its other uses. */
  other: string[];
  moreMessages?: true;
  /** How many lines name the id in their text without showing the file. */
  mentions?: number;
  /** An agent works with it right now. */
  busy?: true;
  /** The other files of these lines that nothing else uses. */
  alongside?: { fileId: string; name: string }[];
}
