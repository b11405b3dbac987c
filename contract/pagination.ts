/**
 * The number of rows on a page of a paginated list, newest first. `before=<id of the last row>` asks for the next page. A page
 * with fewer rows is the last one.
 */
export const pageSize = 200
