/** The numbers of the ZIP format that its reader and its writer share. */

export const SIGNATURE = {
  localHeader: 0x04034b50,
  centralHeader: 0x02014b50,
  end: 0x06054b50,
  zip64End: 0x06064b50,
  zip64Locator: 0x07064b50,
} as const

export const METHOD = { stored: 0, deflated: 8 } as const

/** In a 32-bit field: the true value stands in the ZIP64 extra field. */
export const SEE_ZIP64 = 0xffffffff
export const ZIP64_EXTRA_ID = 1
