/** Said before a phone joins: browsers give pages without HTTPS neither a microphone nor notices. */
export const phoneOverHttp =
  'Over plain http, a phone has chats and tasks, but no calls, voice notes or notifications, and it opens only while the PC is on. Those need an HTTPS address.';
