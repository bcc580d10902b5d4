// Names are written as in the people's own countries. The sample exists to be queried, and real tables contain every script.

interface Region {
    /**
     * Stored as text in both the supplier and the customer table. A supplier's family name and
     * country come from the same draw, so the two belong together.
     */
    country: string;
    /**
     * A customer's city, names and country come from one region, so the lists have to fit the
     * country of their entry. None may be empty: `pick` would then return undefined, and the
     * schema wants a city and a name.
     */
    cities: string[];
    /**
     * Drawn independently of the family name, so the same full name can occur more than once: DE
     * has only 8 × 8 = 64 combinations.
     */
    given: string[];
    /**
     * Also used for the names of suppliers, which get their id appended because that column is
     * UNIQUE.
     */
    family: string[];
    /** The text between the two names. The family name comes first unless `givenFirst` is set. */
    join?: string;
    /**
     * `fill` only tests this for truth, so leaving it out is the same as false.
     */
    givenFirst?: boolean;
}

/**
 * Regions are drawn with equal chances, so about 100 of the 1200 customers come from each. A draw
 * takes one random number however long its list is, so a new name changes who appears, but doesn't
 * shift the later draws. Quotes as in O'Neill need no escaping, because values are bound to
 * prepared statements.
 */
export const regions: Region[] = [
    {
        country: "DE",
        cities: ["Köln", "München", "Düsseldorf", "Leipzig", "Görlitz"],
        given: ["Jürgen", "Anna", "Sören", "Käthe", "Lena", "Björn", "Ute", "Max"],
        family: ["Müller", "Groß", "Schäfer", "Vogel", "Jäger", "Weiß", "Krüger", "Lang"],
        givenFirst: true,
    },
    {
        country: "FR",
        cities: ["Lyon", "Besançon", "Orléans", "Nîmes"],
        given: ["Zoé", "François", "Hélène", "Noël", "Léa", "Benoît", "Inès", "Théo"],
        family: ["Lefèvre", "Girard", "Béranger", "Le Goff", "Dupré", "D'Aubigné", "Roux", "Blanc"],
        givenFirst: true,
    },
    {
        country: "GB",
        cities: ["Leeds", "Bristol", "York", "Stoke-on-Trent"],
        given: ["Oliver", "Grace", "Amir", "Poppy", "George", "Ruth", "Idris", "Nia"],
        family: ["O'Neill", "Smith", "Patel", "Hughes", "Baker", "Clarke-Wood", "Khan", "Price"],
        givenFirst: true,
    },
    {
        country: "PL",
        cities: ["Łódź", "Kraków", "Gdańsk", "Wrocław"],
        given: ["Łukasz", "Małgorzata", "Paweł", "Żaneta", "Jacek", "Agnieszka"],
        family: ["Wójcik", "Kowalczyk", "Dąbrowski", "Świątek", "Zając", "Król"],
        givenFirst: true,
    },
    {
        country: "GR",
        cities: ["Αθήνα", "Πάτρα", "Θεσσαλονίκη"],
        given: ["Νίκος", "Ελένη", "Γιώργος", "Σοφία", "Κώστας", "Ζωή"],
        family: ["Παππάς", "Ιωάννου", "Δήμου", "Αγγέλου", "Μακρής", "Λάμπρου"],
        givenFirst: true,
    },
    {
        country: "UA",
        cities: ["Київ", "Львів", "Чернігів"],
        given: ["Оксана", "Тарас", "Роман", "Олена", "Богдан", "Юлія"],
        family: ["Шевчук", "Коваль", "Гнатюк", "Мельник", "Лисенко", "Їжакевич"],
        givenFirst: true,
    },
    {
        country: "JP",
        cities: ["札幌市", "京都市", "福岡市"],
        given: ["陽菜", "大翔", "さくら", "蓮", "美咲", "翼"],
        family: ["佐藤", "高橋", "渡辺", "𠮷田", "中村", "小林"],
        join: " ",
    },
    {
        country: "CN",
        cities: ["成都", "杭州", "西安"],
        given: ["伟", "芳", "秀英", "娜", "静怡", "磊"],
        family: ["王", "李", "张", "刘", "陈", "欧阳"],
        join: "",
    },
    {
        country: "KR",
        cities: ["부산", "대구", "전주"],
        given: ["서연", "민준", "지우", "하은", "도윤", "예린"],
        family: ["김", "이", "박", "최", "정", "남궁"],
        join: "",
    },
    {
        country: "EG",
        cities: ["القاهرة", "أسوان", "الإسكندرية"],
        given: ["محمد", "فاطمة", "يوسف", "مريم", "عمر", "ليلى"],
        family: ["حسن", "المصري", "إبراهيم", "سالم", "النجار", "منصور"],
        givenFirst: true,
    },
    {
        country: "IL",
        cities: ["חיפה", "באר שבע"],
        given: ["נועה", "דוד", "יעל", "איתן", "תמר", "אורי"],
        family: ["כהן", "לוי", "מזרחי", "פרץ", "ביטון", "אברהם"],
        givenFirst: true,
    },
    {
        country: "IN",
        cities: ["जयपुर", "पुणे", "वाराणसी"],
        given: ["आरव", "दीया", "राहुल", "प्रिया", "अनिल", "सुनीता"],
        family: ["शर्मा", "गुप्ता", "सिंह", "वर्मा", "मेहता", "जोशी"],
        givenFirst: true,
    },
];
