/** What `web.fetch` needs of the agents' browser, which is not built yet. */
export interface BrowserRead {
  readInFreshTab(
    agentId: string,
    url: string,
    options: { maxChars: number; use: { conversationId?: string; taskId?: string } },
  ): Promise<{ text: string; url: string; humanCheck?: unknown }>;
}
