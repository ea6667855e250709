export interface GraphTime {
  dateTime?: string;
  timeZone?: string;
}

export interface GraphAttendee {
  emailAddress?: { address?: string; name?: string };
  type?: string;
}

/** An event of Outlook, as far as it is read here. */
export interface GraphEvent {
  id?: string;
  '@odata.etag'?: string;
  subject?: string;
  /** The beginning of the body. */
  bodyPreview?: string;
  body?: { contentType?: string; content?: string };
  start?: GraphTime;
  end?: GraphTime;
  isAllDay?: boolean;
  showAs?: string;
  /** Of an occurrence. */
  seriesMasterId?: string | null;
  isCancelled?: boolean;
  location?: { displayName?: string };
  isOnlineMeeting?: boolean;
  onlineMeeting?: { joinUrl?: string } | null;
  onlineMeetingUrl?: string | null;
  organizer?: GraphAttendee;
  attendees?: GraphAttendee[];
  responseStatus?: { response?: string };
  isOrganizer?: boolean;
}

export const graphEventFields =
  'id,subject,bodyPreview,start,end,isAllDay,showAs,isCancelled,location,isOnlineMeeting,onlineMeeting,onlineMeetingUrl,organizer,attendees,responseStatus,isOrganizer,seriesMasterId';
