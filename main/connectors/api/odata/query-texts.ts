/*
 * Holds the row limits of the shared query tools and writes the descriptions that agents read. The
 * limits are put into the sentences and also exported for the tool definitions, so what an agent
 * is told matches what the tool declares. The format picks the literal syntax, and the shared
 * guidance is then added to the tools that need it.
 */
import type { ODataFormat } from '../../../contracts/connectors/definition-shape.ts';

// What agents read of the shared query tools.

export const ODATA_QUERY_ROWS = 50;
/**
 * An export of this size takes 10 full pages of 500 when the set is read in key order.
 */
export const ODATA_EXPORT_ROWS = 5000;
export const ODATA_EXPORT_PAGE_ROWS = 500;

/**
 * The two formats write literals differently: verbose wraps dates and GUIDs in a typed prefix with
 * quotes, value leaves them bare. An example in the wrong form would lead agents to filters that
 * the service refuses.
 */
const LITERALS = {
  verbose: {
    example: "Status eq 'Open' and Created ge datetime'2026-01-01T00:00:00'",
    rules: "Write text as 'Acme', numbers as 5, GUIDs as guid'…' and dates as datetime'2026-01-01T00:00:00'.",
  },
  value: {
    example: "Status eq 'Open' and Created ge 2026-01-01T00:00:00Z",
    rules:
      "Write text as 'Acme', numbers as 5, and GUIDs and dates without quotes, e.g. 2026-01-01T00:00:00Z.",
  },
};

/**
 * Applies to paging by the service's own next links. The export text limits it to data sets
 * without a single key field, because tokens from key order can be used again.
 */
const PAGE_TOKEN_GUIDANCE =
  'Use each nextPageToken once: some services return the next records every time the same token is sent, so a call ' +
  'repeated to re-read or retry a page skips records. To read in parts you can repeat, sort by a unique field and ' +
  'filter for values after the last one read.';

/**
 * The keys of the result, apart from filter, are tool names: the tool builder looks up each
 * description by the name it registers. Renaming a key therefore means renaming the tool with it.
 */
export function queryTexts(format: ODataFormat) {
  const { example, rules } = LITERALS[format];
  // Goes to the count, query and export tools. The download text takes only the literal rules, and
  // the describe text takes neither because that tool has no filter.
  const guidance =
    `${rules} Dates come back as ISO 8601. Some computed fields can be selected but not filtered or sorted. If the ` +
    'service refuses a query, the result gives its status, reason and whether retrying can help; otherwise correct ' +
    'the query.';
  return {
    filter: `OData $filter, e.g. ${example}.`,
    describe_data_set:
      "List one data set's fields with their types, its key, and its links to related data sets, from the service's " +
      'own description. Use it before filtering, selecting or sorting on fields you have not seen. It reads no records.',
    count_records:
      'Count the records of one data set that match the filter, without reading them. ' +
      `Answers a number. ${guidance}`,
    query_records:
      `Read up to ${ODATA_QUERY_ROWS} records of one data set into the chat, for lookups and short answers. Use ` +
      "describe_data_set to see a data set's fields and count_records for totals. When more records exist the result " +
      'has a nextPageToken: call again with it and the same dataSet, filter, select and orderby to continue. ' +
      `${PAGE_TOKEN_GUIDANCE} For more than ${ODATA_QUERY_ROWS} records, sums, joins or reports, use export_records ` +
      `instead. ${guidance}`,
    export_records:
      `Save the records of one data set that match the filter, up to ${ODATA_EXPORT_ROWS} per call, as a CSV file in ` +
      "this chat's files, and get back its path, row count, columns and first rows. Use it for reports, sums, " +
      'group-by and joins: export each data set, then analyse the files with Python (pandas). Filter and select keep ' +
      'the export small and fast. When records remain (the row limit or time ran out) the result has a ' +
      'nextPageToken: call again with it and the same dataSet, filter and select to save the next part as another ' +
      'file, with no record repeated or skipped. Data sets with a single key field are read in key order, ' +
      `${ODATA_EXPORT_PAGE_ROWS} records at a time, and their tokens can be used again, so a failed or timed-out ` +
      `call can simply be repeated. For other data sets: ${PAGE_TOKEN_GUIDANCE} ${guidance}`,
    download_file:
      "Save one file that a data set stores as base64 text in a field, such as an attachment, in this chat's files, " +
      'and get back its path and size. The filter picks the record or records that hold the file; when a file is ' +
      'split over several records, sort them with orderby (e.g. by their sequence number) so the parts join in ' +
      `order. Up to 25 MB. ${rules}`,
  };
}
