/** Every code that the server's answers name; codes of the file system (`ENOENT` and the like) pass unchanged. */
export const errorCodes = [
  'address_leads_to_page',
  'address_refused',
  'batch_too_large',
  'cant_be_read_now',
  'changed_meanwhile',
  'destination_folder_not_open_to_user_contribution',
  'failed_to_regenerate_thumbs',
  'failed_to_save_file',
  'field_not_in_schema',
  'file_size_limit_exceeded',
  'film_too_large',
  'film_too_long',
  'folder_not_public',
  'folder_private',
  'image_too_large',
  'imported_folder_is_a_space',
  'imported_folder_not_valid',
  'instance_needs_admin',
  'invalid_authorization_header',
  'invalid_filename',
  'invalid_folder_slugs',
  'invalid_instructions',
  'invalid_meta_filenames',
  'invalid_path',
  'mailer_settings_not_defined',
  'media_is_missing',
  'missing_required_fields',
  'missing_schema_for_path',
  'no_email_for_folder',
  'no_general_password_submitted',
  'no_headers_with_general_password_submitted',
  'no_password_for_folder',
  'no_schema_for_folder',
  'no_session_id_submitted',
  'no_token_submitted',
  'not_allowed',
  'not_allowed_to_copy_folder',
  'not_allowed_to_copy_to_folder',
  'not_found',
  'pages_incomplete',
  'record_is_damaged',
  'record_too_long',
  'required_field_missing',
  'session_not_found',
  'source_folder_not_open_to_remix',
  'storage_folder_is_in_use',
  'storage_folder_is_missing',
  'storage_folder_is_not_empty',
  'storage_folder_is_not_writable',
  'submitted_general_password_is_wrong',
  'submitted_password_is_wrong',
  'submitted_signup_password_is_wrong',
  'token_does_not_exist',
  'token_expired',
  'token_not_allowed_must_admin',
  'token_path_mismatch',
  'token_purpose_mismatch',
  'too_many_additions',
  'too_many_files',
  'too_many_guesses',
  'too_many_mails',
  'took_too_long',
  'unique_field_taken',
  'unknown_error',
  'upload_aborted',
  'upload_failed',
] as const

/**
 * The `string & {}` keeps the listed codes from melting into plain `string`: editors still suggest
 * them, while a code such as `ENOENT` is accepted, too.
 */
export type ErrorCode = (typeof errorCodes)[number] | (string & {})

/** What the file system answers when there is no room left. */
export const full_disk: ErrorCode[] = ['ENOSPC', 'EDQUOT']

export interface ErrorRecord {
  code?: ErrorCode
  err_infos?: unknown
}

/** A failure that tells its caller what went wrong by a code. */
export class CodedError extends Error {
  code: ErrorCode
  err_infos?: unknown

  /**
   * Without a message the code stands in for it: `new CodedError('not_found')` has `not_found` as
   * its message.
   */
  constructor(code: ErrorCode, message: string = code, err_infos?: unknown) {
    super(message)
    this.name = 'CodedError'
    this.code = code
    // Only `undefined` counts as no details; `null`, `0` or an empty string are kept.
    if (err_infos !== undefined) this.err_infos = err_infos
  }
}

/** Lets one foreseen failure pass: `await mkdir(path).catch(unless('EEXIST'))`. */
export const unless = (harmless: ErrorCode) => (error: unknown) => {
  // The same error is thrown on, with its stack. A failure without a code compares as
  // `unknown_error`, so naming that one as harmless would let all of these pass.
  if (codeOf(error) !== harmless) throw error
}

/**
 * Takes whatever was thrown, also `null`, `undefined` or a bare number, and never throws itself. A
 * code that is empty or not a string, such as `{ code: 404 }`, gives `unknown_error`, so callers
 * can compare the answer without looking at the error first.
 */
export function codeOf(error: unknown): ErrorCode {
  const code = (error as ErrorRecord | undefined)?.code
  return typeof code === 'string' && code ? code : 'unknown_error'
}
