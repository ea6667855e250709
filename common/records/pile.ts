/** What a colleague's devices brought all at once, and what waits for the owner's look. */
export interface Pile {
  /** The colleague. */
  id: string;
  name: string;
  chats: number;
  tasks: number;
  messages: number;
}
