/**
 * A list that grows for years comes in parts, newest first: `before=<id of the last row>` asks for the next. A part with
 * fewer rows than this is the last.
 */
export const pageSize = 200
