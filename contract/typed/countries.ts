export interface Country {
  iso: string
  /** The country code, without a plus sign. */
  dial: string
  /** The minimum and maximum number of digits, without leading zeros. */
  min: number
  max: number
  example: string
}

// The countries from which customers usually call, in the order of the phone field's list: country, dialling code, number of
// digits, example.
const frequentCountries = `
PK 92 10 300 1234567
AE 971 9 50 123 4567
SA 966 9 50 123 4567
AF 93 9 70 123 4567
GB 44 10 7911 123456
US 1 10 415 555 2671
CA 1 10 416 555 0123
QA 974 8 3312 3456
OM 968 8 9212 3456
KW 965 8 5001 2345
BH 973 8 3600 1234
CN 86 11 138 0013 8000
MY 60 9-10 12 345 6789
TR 90 10 501 234 5678
IR 98 10 912 345 6789
IN 91 10 98765 43210
BD 880 10 1712 345678
DE 49 10-11 151 23456789
IT 39 9-10 312 345 6789
ES 34 9 612 345 678
FR 33 9 6 12 34 56 78
AU 61 9 412 345 678
SG 65 8 8123 4567
HK 852 8 5123 4567
LK 94 9 71 234 5678
NP 977 10 984 1234567
RU 7 10 912 345 6789
KZ 7 10 701 234 5678
IQ 964 10 790 123 4567
JO 962 9 7 9012 3456
EG 20 10 100 123 4567
ZA 27 9 71 123 4567
NL 31 9 6 12345678
NO 47 8 412 34 567
GR 30 10 691 234 5678
IE 353 9 85 123 4567
`
// All other countries. Their numbers may have any length.
const otherCountries = `
AD 376, AL 355, AM 374, AO 244, AR 54, AT 43, AW 297, AZ 994, BA 387, BE 32, BF 226, BG 359, BI 257,
BJ 229, BN 673, BO 591, BR 55, BT 975, BW 267, BY 375, BZ 501, CD 243, CF 236, CG 242, CH 41, CI 225,
CK 682, CL 56, CM 237, CO 57, CR 506, CU 53, CV 238, CW 599, CY 357, CZ 420, DJ 253, DK 45, DZ 213, EC 593,
EE 372, ER 291, ET 251, FI 358, FJ 679, FK 500, FM 691, FO 298, GA 241, GE 995, GF 594, GH 233, GI 350,
GL 299, GM 220, GN 224, GP 590, GQ 240, GT 502, GW 245, GY 592, HN 504, HR 385, HT 509, HU 36, ID 62,
IL 972, IO 246, IS 354, JP 81, KE 254, KG 996, KH 855, KI 686, KM 269, KP 850, KR 82, LA 856, LB 961,
LI 423, LR 231, LS 266, LT 370, LU 352, LV 371, LY 218, MA 212, MC 377, MD 373, ME 382, MG 261, MH 692,
MK 389, ML 223, MM 95, MN 976, MO 853, MQ 596, MR 222, MT 356, MU 230, MV 960, MW 265, MX 52, MZ 258,
NA 264, NC 687, NE 227, NF 672, NG 234, NI 505, NR 674, NU 683, NZ 64, PA 507, PE 51, PF 689, PG 675,
PH 63, PL 48, PM 508, PS 970, PT 351, PW 680, PY 595, RE 262, RO 40, RS 381, RW 250, SB 677, SC 248,
SD 249, SE 46, SH 290, SI 386, SK 421, SL 232, SM 378, SN 221, SO 252, SR 597, SS 211, ST 239, SV 503,
SY 963, SZ 268, TD 235, TG 228, TH 66, TJ 992, TK 690, TL 670, TM 993, TN 216, TO 676, TV 688, TW 886,
TZ 255, UA 380, UG 256, UY 598, UZ 998, VE 58, VN 84, VU 678, WF 681, WS 685, XK 383, YE 967, ZM 260,
ZW 263
`

export const countries: Country[] = [
  ...frequentCountries
    .trim()
    .split('\n')
    .map((row) => {
      const [iso = '', dial = '', length = '', ...example] = row.split(' ')
      const [min, max = min] = length.split('-').map(Number)
      return { iso, dial, min: min!, max: max!, example: example.join(' ') }
    }),
  ...otherCountries
    .trim()
    .split(/,\s/)
    .map((row) => ({ iso: row.slice(0, 2), dial: row.slice(3), min: 4, max: 13, example: '' })),
]

const countriesByIso = new Map(countries.map((country) => [country.iso, country]))
// Two countries can share a dialling code. It then belongs to the first one in the list.
const countriesByDial = new Map([...countries].reverse().map((country) => [country.dial, country]))

export const pakistan = countries[0]!

export const countryByIso = (iso: string): Country => countriesByIso.get(iso) ?? pakistan
export const countryByDial = (dial: string): Country | undefined => countriesByDial.get(dial)
