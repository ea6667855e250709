export const noFreeBusyText =
  "No connected calendar here tells other people's free/busy (Outlook / Microsoft 365 does).";
