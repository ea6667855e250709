/** Where the text in force comes from. An agent's copy goes before the company's, and that before the standard. */
export type TextLevel = 'agent' | 'company' | 'standard';

/** One text that can be edited on an agent's page or in the settings. */
export interface TextEntry {
  id: string;
  title: string;
  level: TextLevel;
  text: string;
  /** What stands when the editable copy is removed. */
  standard: string;
  /** The file that holds the text in force, unless it is the shipped one. */
  file?: string;
  levels: Exclude<TextLevel, 'standard'>[];
  /** Of the shipped text behind it. */
  from?: 'app' | 'feed';
  v?: number;
}

/** An agent's system prompt as it reads now, with the texts that shape it. */
export interface AgentPromptView {
  parts: { name: string; title: string; text: string }[];
  blocks: TextEntry[];
  values: Record<string, string | undefined>;
  /** The path of `last-prompt.md`, once the agent has had a turn. */
  lastPrompt?: string;
}

export interface TextFeedState {
  app: string;
  checkedAt?: number;
  okAt?: number;
  error?: string;
  texts: { rel: string; v: number }[];
  tasks: { rel: string; date: string; title: string; given?: number }[];
}
