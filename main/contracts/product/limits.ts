/** The page size of product lists that are read page by page. */
export const CLOUD_PAGE_LIMIT = 100;
/** The most dependency connections of one task that local data may hold. */
export const AGGREGATE_CACHE_LIMIT = 2000;
/** The most pages of local task records read to fill one page of the task list. */
export const MAX_CACHE_PAGES = 10;
